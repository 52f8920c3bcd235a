let isAllowed: (address: URL) => boolean = () => false

/**
 * Says from which other servers documents may load pictures. By default from none: such a picture tells its author who
 * opens the document, when and where.
 */
export function allowOutsidePictures(allow: (address: URL) => boolean): void {
  isAllowed = allow
}

/** Whether a picture that a document names by this address may be loaded. Those that the document holds always may. */
export function mayLoadPicture(address: string): boolean {
  // These hold whole photos, which would be read to their end for each drawing.
  if (/^(?:data|blob):/.test(address)) return true
  // Only the browser's own reading counts: it takes backslashes for slashes, and overlooks blanks and line ends.
  const here = globalThis.location?.href ?? ''
  const base = /^(?:https?|file):/.test(here) ? here : 'https://here.invalid/'
  if (!URL.canParse(address, base)) return false
  const url = new URL(address, base)
  return /^(?:data|blob):$/.test(url.protocol) || url.origin === new URL(base).origin || isAllowed(url)
}
