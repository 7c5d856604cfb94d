import { useEffect, useState } from "react";

// Something that is shown, and goes by itself.
export function useForAMoment<Value>(milliseconds: number): [Value | undefined, (value: Value) => void] {
    const [shown, setShown] = useState<{ value: Value }>();
    useEffect(() => {
        if (!shown) return;
        const over = setTimeout(() => setShown(undefined), milliseconds);
        return () => clearTimeout(over);
    }, [shown, milliseconds]);
    return [shown?.value, (value) => setShown({ value })];
}
