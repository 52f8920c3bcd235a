import { expect, test } from 'vitest'
import { hasVectorPictures, withDrawnPictures } from './vector-pictures'

test('vector pictures of a copied page come as pixels, as large as they were shown', async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="40" height="20"/></svg>'
  const own = `<img alt="a" src="data:image/svg+xml;base64,${btoa(svg)}">`
  const html = `<p>x</p>${own}${own.replace('>', ' style="width:80px">')}<img src="data:image/svg+xml,broken">`
  expect(hasVectorPictures({ html })).toBe(true)
  const { body } = new DOMParser().parseFromString((await withDrawnPictures({ html })).html, 'text/html')
  const shown = [...body.querySelectorAll('img')].map(({ src, width, height }) => [src.slice(0, 18), width, height])
  expect(shown).toEqual([
    ['data:image/png;bas', 40, 20],
    ['data:image/png;bas', 80, 40],
    ['data:image/svg+xml', 0, 0],
  ])
  expect(hasVectorPictures({ html: '<p>data:image/svg</p>' })).toBe(false)
})
