/*
 * Takes the first image file of a copy, or else the first picture in its HTML, redrawn if it is a
 * vector one.
 */
import { readDataTransfer } from './event-data'
import { hasVectorPictures, withDrawnPictures } from './vector-pictures'

const firstPicture = (html: string) => new DOMParser().parseFromString(html, 'text/html').querySelector('img')

async function pictureOf(html: string): Promise<Blob> {
  const drawn = hasVectorPictures({ html }) ? await withDrawnPictures({ html }) : { html }
  return (await fetch(firstPicture(drawn.html)!.src)).blob()
}

/** The picture that was copied, as a file or out of another document, there without words. */
export function copiedPicture(data: DataTransfer | null): Blob | Promise<Blob> | undefined {
  const { images, html } = readDataTransfer(data)
  if (images[0]) return images[0]
  const picture = firstPicture(html)
  // Only text counts here: a second picture is ignored, not refused.
  const isAlone = picture && !picture.ownerDocument.body.textContent.trim()
  // With `data:` sources, `fetch` decodes the address itself and asks no server.
  return isAlone && picture.src.startsWith('data:') ? pictureOf(html) : undefined
}
