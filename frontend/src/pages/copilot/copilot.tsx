import "../../ui/floating.css";

import { showPage } from "../../ui/page";

function Pilot() {
    return (
        <section className="float" aria-label="Pilot">
            <header className="float-head" data-drag>
                <strong>Pilot</strong>
            </header>
        </section>
    );
}

showPage(<Pilot />);
