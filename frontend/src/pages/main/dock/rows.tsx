import { type ComponentPropsWithRef, type ReactNode, useEffect, useRef, useState } from "react";

import { classes } from "../../../ui/classes";

interface RowsProps extends Omit<ComponentPropsWithRef<"div">, "children"> {
    count: number;
    height: number; // of each row
    row: (at: number) => ReactNode;
    head?: ReactNode;
    inSight?: number; // a row to scroll to
}

// A virtual list: of any number of rows, only those in sight are drawn.
export function Rows({ count, height, row, head, inSight = -1, className, ...rest }: RowsProps) {
    const list = useRef<HTMLDivElement>(null);
    const [top, setTop] = useState(0);
    useEffect(() => {
        if (inSight < 0) return;
        const bringIntoSight = () => {
            const { scrollTop, clientHeight } = list.current!;
            const wanted = Math.min(
                inSight * height,
                Math.max(scrollTop, (inSight + 1.5) * height - clientHeight),
            );
            list.current!.scrollTop = wanted;
            setTop(Math.floor(wanted / height));
        };
        bringIntoSight();
        // What it opens may take the room in which it stood.
        let room = list.current!.clientHeight;
        const observer = new ResizeObserver(() => {
            if (!list.current) return; // it has just gone
            const { scrollTop, clientHeight } = list.current;
            const wasInSight = inSight * height >= scrollTop && inSight * height < scrollTop + room;
            room = clientHeight;
            if (wasInSight) bringIntoSight();
        });
        observer.observe(list.current!);
        return () => observer.disconnect();
    }, [inSight, height]);

    const [ahead, most] = [10, Math.ceil(Math.max(screen.height, innerHeight) / height)];
    const last = Math.min(count, top + most + ahead);
    const first = Math.max(0, Math.min(top, last - most) - ahead);
    return (
        <div
            className={classes("rows", className)}
            onScroll={(event) => setTop(Math.floor(event.currentTarget.scrollTop / height))}
            {...rest}
            ref={list}
        >
            {head}
            <div role="presentation" style={{ height: count * height, paddingTop: first * height }}>
                {Array.from({ length: last - first }, (_, at) => row(first + at))}
            </div>
        </div>
    );
}
