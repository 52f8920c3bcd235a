/** Bytes as text, as documents, clipboards and phone shells carry them. */

export function encodeBase64(bytes: Uint8Array): string {
  const native = (bytes as { toBase64?: () => string }).toBase64
  if (native) return native.call(bytes)
  let text = ''
  // In pieces, because all bytes at once would be too many arguments.
  for (let start = 0; start < bytes.length; start += 8192) {
    text += String.fromCharCode(...bytes.subarray(start, start + 8192))
  }
  return btoa(text)
}

/** Fails where the text is no base64. */
export function decodeBase64(base64: string): Uint8Array<ArrayBuffer> {
  const native = (Uint8Array as { fromBase64?: (text: string) => Uint8Array<ArrayBuffer> }).fromBase64
  if (native) return native.call(Uint8Array, base64)
  const text = atob(base64)
  const bytes = new Uint8Array(text.length)
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index)
  return bytes
}

export function toDataUrl(bytes: Uint8Array, mediaType: string): string {
  return `data:${mediaType};base64,${encodeBase64(bytes)}`
}

/** What a data address holds; nothing for other addresses. Fails where its content is broken. */
export function parseDataUrl(url: string): { mediaType: string; bytes: Uint8Array<ArrayBuffer> } | undefined {
  const match = /^data:([^;,]*)(?:;[^;,]+)*?(;base64)?,/i.exec(url)
  if (!match) return undefined
  const content = url.slice(match[0].length)
  const bytes = match[2] ? decodeBase64(content) : new TextEncoder().encode(decodeURIComponent(content))
  return { mediaType: match[1]!, bytes }
}
