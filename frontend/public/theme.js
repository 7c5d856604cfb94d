// Runs before the page is drawn, so that no window opens in the wrong colours.
(() => {
    const follow = () => {
        const chosen = localStorage.getItem("vedid-av-theme");
        const theme = ["light", "dark"].includes(chosen)
            ? chosen
            : localStorage.getItem("vedid-av-desktop-theme");
        document.documentElement.dataset.theme = theme ?? "light";
    };
    addEventListener("storage", follow);
    follow();
})();
