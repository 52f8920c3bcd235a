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
  if (!/^\s*(?:https?:)?\/\//i.test(address)) return true
  const { href, origin } = globalThis.location ?? { href: undefined, origin: undefined }
  if (!URL.canParse(address, href)) return false
  const url = new URL(address, href)
  return url.origin === origin || isAllowed(url)
}
