/*
 * Copied HTML yields a picture only if that is embedded and has no words around it.
 */
import { expect, test } from 'vitest'
import { copiedPicture } from './copied-picture'

/**
 * An SVG, so the expected `image/png` shows that it was redrawn.
 */
const drawing = `<img width="40" src="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='4' height='4'/%3E">`

test.each([
  ['a picture copied in a document', `<div><p>${drawing}</p></div>`, 'image/png'],
  ['words with a picture', `<p>See ${drawing}</p>`, undefined],
  ['a picture that stands elsewhere', '<img src="https://example.org/a.png">', undefined],
])('%s', async (_, html, type) => {
  const data = new DataTransfer()
  data.setData('text/html', html)
  expect((await copiedPicture(data))?.type).toBe(type)
})
