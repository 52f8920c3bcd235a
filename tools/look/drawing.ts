/**
 * How a part that draws shows its work before an editor does: a file `look.ts` beside its source exports `drawings`, by
 * the endings of file names, and `npm run look -- FILE --graphics` shows what they make beside the expected picture.
 */
export type Drawings = Readonly<Record<string, Drawing>>

/** Gives a picture, or draws into the page by itself and gives the element. */
export type Drawing = (
  bytes: Uint8Array<ArrayBuffer>,
  options: { readonly fileName: string; readonly page: number },
) => Blob | Element | Promise<Blob | Element>
