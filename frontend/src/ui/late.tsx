import { type ComponentType, useEffect, useState } from "react";

// A view whose code is loaded when it is first shown. React's own `lazy` leaves the place empty for at least 300 ms.
export function late<Props extends object>(
    load: () => Promise<{ default: ComponentType<Props> }>,
): ComponentType<Props> {
    let loaded: ComponentType<Props> | undefined;
    return function Late(props: Props) {
        const [View, show] = useState(() => loaded);
        useEffect(() => {
            if (View) return;
            load().then(
                (module) => show(() => (loaded = module.default)),
                (failure) =>
                    show(() => {
                        throw failure; // for the boundary around it
                    }),
            );
        }, [View]);
        return View && <View {...props} />;
    };
}
