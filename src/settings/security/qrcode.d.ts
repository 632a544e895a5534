/** Replaces the package's types, which would add Node's globals to client code. */
declare module 'qrcode' {
  export function toCanvas(
    canvas: HTMLCanvasElement,
    text: string,
    options: { width: number; margin: number; color?: { dark: string; light: string } },
  ): Promise<void>
}
