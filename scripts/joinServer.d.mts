/** What Node is told to start the server that lies in `root`. */
export function serverArguments(root: string): Promise<string[]>
/** The server as one file in `folder`, from which its packages are found. Gives the program's path. */
export function joinServer(root: string, folder: string): Promise<string>
