/*
 * Checks that repeated shapes are counted from the markup alone, and that a canvas stays readable
 * once an accepted drawing lies on it.
 */
import { expect, test } from 'vitest'
import { countCopies, svgSource } from './svg-source'

const drawing = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20">${content}</svg>`
const tenfold = (levels: number) =>
  Array.from(
    { length: levels },
    (_, level) => `<g id="l${level + 1}">${`<use href="#l${level}"/>`.repeat(10)}</g>`,
  ).join('')

test('copies of shapes are counted before anything is drawn', () => {
  expect(countCopies(drawing('<rect/>'))).toBe(0)
  // With repeats there are 6 elements: the root, the rect, and twice a use with its rect. Less the
  // 4 written ones, 2 remain.
  expect(countCopies(drawing('<rect id="a"/><use href="#a"/><use href="#a"/>'))).toBe(2)
  expect(countCopies(drawing('<g id="a"><use href="#a"/></g>'))).toBe(0)
  // Level 11 alone stands for 10^11 rects; sizes are kept per element, so they needn't be walked.
  expect(countCopies(drawing(`<rect id="l0"/>${tenfold(11)}`))).toBeGreaterThan(1e11)
})

test('a drawing with labels in HTML can be read from a canvas', async () => {
  const label =
    '<foreignObject width="40" height="20"><p xmlns="http://www.w3.org/1999/xhtml">Label</p></foreignObject>'
  const image = new Image()
  image.src = await svgSource(new Blob([drawing(`<rect width="40" height="20" fill="#f00"/>${label}`)]))
  await image.decode()
  const context = document.createElement('canvas').getContext('2d')!
  context.drawImage(image, 0, 0)
  // On a locked canvas getImageData would throw.
  expect([...context.getImageData(39, 1, 1, 1).data]).toEqual([255, 0, 0, 255])
})
