/**
 * Whether a point of the window lies on these letters. A double click on the far half of a word's last letter puts the
 * caret behind it, and browsers select what follows there: the full stop, or the next word where no spaces part them.
 */
export const isOnLetters = (letters: Range, { x, y }: { readonly x: number; readonly y: number }): boolean =>
  [...letters.getClientRects()].some(({ left, right, top, bottom }) => x >= left && x < right && y >= top && y < bottom)
