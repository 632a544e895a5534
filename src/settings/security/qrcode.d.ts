/** The package's own types would let all of Node's names into the page. */
declare module 'qrcode' {
  export function toCanvas(
    canvas: HTMLCanvasElement,
    text: string,
    options: { width: number; margin: number; color?: { dark: string; light: string } },
  ): Promise<void>
}
