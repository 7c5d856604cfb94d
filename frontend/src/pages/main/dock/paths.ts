export const nameOf = (path: string): string => path.split("/").filter(Boolean).at(-1) ?? path;
export const folderOf = (path: string): string => path.slice(0, path.lastIndexOf("/")) || "/";
export const joined = (folder: string, name: string): string => `${folder.replace(/\/$/, "")}/${name}`;
export const liesIn = (path: string, folder: string): boolean =>
    path === folder || path.startsWith(joined(folder, ""));
