import "./quill.css";

import { showPage } from "../../ui/page";
import { ResizeEdges, useMaximized, WindowKeys } from "../../ui/window";

function Quill() {
    const maximized = useMaximized();
    return (
        <div className="window quill">
            <header className="quill-bar bench" data-drag="maximize">
                <strong>Quill</strong>
                <WindowKeys maximized={maximized} />
            </header>
            {!maximized && <ResizeEdges />}
        </div>
    );
}

showPage(<Quill />);
