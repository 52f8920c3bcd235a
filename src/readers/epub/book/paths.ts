/** How references inside a book lead from one of its files to another. */

/** An address with a scheme: it leads out of the book, or carries its content itself. */
export const isExternalReference = (reference: string): boolean => /^[a-z][a-z\d+.-]*:/i.test(reference)

function decodeSafely(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** The path of the file that a reference names, seen from the file that holds it. */
export function resolveBookPath(reference: string, basePath: string): string {
  const target = reference.replace(/#.*$/s, '').replace(/\?.*$/s, '')
  if (!target) return basePath
  try {
    const base = basePath.split('/').map(encodeURIComponent).join('/')
    return decodeURIComponent(new URL(target, `https://book.invalid/${base}`).pathname.slice(1))
  } catch {
    return target
  }
}

export function splitBookLink(reference: string): { readonly path: string; readonly fragment?: string } {
  const hash = reference.indexOf('#')
  if (hash < 0) return { path: reference }
  return { path: reference.slice(0, hash), fragment: decodeSafely(reference.slice(hash + 1)) }
}

const types: Readonly<Record<string, string>> = {
  xhtml: 'application/xhtml+xml',
  xht: 'application/xhtml+xml',
  html: 'text/html',
  htm: 'text/html',
  css: 'text/css',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
  ttf: 'font/ttf',
  otf: 'font/otf',
  woff: 'font/woff',
  woff2: 'font/woff2',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  mp4: 'video/mp4',
  webm: 'video/webm',
  ogg: 'audio/ogg',
  ncx: 'application/x-dtbncx+xml',
  js: 'text/javascript',
  xml: 'application/xml',
}

export function mediaTypeOfPath(path: string): string {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  return (path.includes('.') && types[extension]) || 'application/octet-stream'
}
