/** Without what documents can't hold. */
export const cleaned = (text: string): string =>
  // oxlint-disable-next-line no-control-regex -- that's what it looks for
  text.replaceAll(/[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu, '')
