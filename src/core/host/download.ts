/** How long an address made for a download, a print frame or another program stays valid. */
export const OBJECT_URL_LIFETIME = 60_000

/** Hands a file to the browser's downloads. */
export function downloadFile(blob: Blob, fileName: string): void {
  // Browsers give a name without an ending, such as "Makefile", that of the file's type.
  const hasEnding = /[^.]\.[^.]+$/.test(fileName)
  const url = URL.createObjectURL(hasEnding ? blob : blob.slice(0, blob.size, 'application/octet-stream'))
  const link = document.createElement('a')
  link.href = url
  link.download = fileName
  link.hidden = true
  // Some browsers ignore a click on a link outside the page.
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(url), OBJECT_URL_LIFETIME)
}
