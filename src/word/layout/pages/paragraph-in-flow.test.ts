/*
 * Checks how a paragraph's pictures and indents are refitted when a window is narrower or wider
 * than the column on paper. Cases build a paragraph, pass it through paragraphInFlow with the
 * widths of a window, and read offsets, wraps or indents from the result. Windows and pictures are
 * measured in pixels but indents in points, so 360 pixels count as 270 points in the expected
 * values.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type InlineNode, mergeTabStops, type PictureNode } from '@/word/model'
import { paragraphInFlow } from './paragraph-in-flow'

const { styles } = createBlankDocument('test')
/** A phone's width for the text of usual paper. */
const flow = { widthPx: 360, paperPx: 600, columnPx: 600 }

/**
 * The id comes from `down`, so two pictures of one case need different values there: changes are
 * kept by id.
 */
const picture = (widthPx: number, right: number, down: number, relativeTo = 'paragraph') =>
  ({
    id: `picture${down}`,
    type: 'inlinePicture',
    wrap: 'square',
    widthPx,
    heightPx: 100,
    horizontalPosition: { relativeTo: 'column', offsetPx: right },
    verticalPosition: { relativeTo, offsetPx: down },
  }) as PictureNode

function inWindow(objects: readonly InlineNode[], format = {}, window = flow) {
  const { children, ...rest } = createParagraph('text', 'Text')
  return paragraphInFlow({ ...rest, format, children: [...objects, ...children] }, window, { styles, view: 'final' })
}

// A picture of 100 at 480 leaves 260 pixels beside it, enough for text, and moves to the right
// edge. One of 240 leaves 120, under the least of 160, so text goes above and below.
test.each<[name: string, objects: readonly PictureNode[], shown: readonly object[]]>([
  ['a small one stands at its side', [picture(100, 480, 0)], [{ wrap: 'square', right: 260, down: 0 }]],
  [
    'beside a larger one lines would be too short',
    [picture(240, 360, 0)],
    [{ wrap: 'topBottom', right: 120, down: 0 }],
  ],
  ['a wide one becomes smaller', [picture(720, 0, 0)], [{ width: 360, height: 50, right: 0 }]],
  ['its height on the page is forgotten', [picture(100, 0, 700, 'page')], [{ right: 0, down: 0 }]],
  [
    'what stands before it in the text stands above it, too',
    [picture(240, 0, 100), picture(240, 360, 0)],
    [{ down: 0 }, { wrap: 'topBottom', clears: true }],
  ],
  [
    'its caption stays below it',
    [picture(240, 360, 0), picture(240, 360, 100)],
    [{ down: 0 }, { wrap: 'topBottom', down: 0, clears: true }],
  ],
])('an object in the text of a narrow window: %s', (_, objects, shown) => {
  const placed = inWindow(objects).children.slice(0, objects.length) as (PictureNode & { __layoutClears?: boolean })[]
  expect(
    placed.map(({ wrap, widthPx: width, heightPx: height, horizontalPosition, verticalPosition, __layoutClears }) => ({
      wrap,
      width,
      height,
      clears: __layoutClears,
      right: horizontalPosition?.offsetPx,
      down: verticalPosition?.offsetPx,
    })),
  ).toMatchObject(shown)
})

// The place on paper picks the side: 180 of 180 spare pixels means right, at 900 - 100 = 800,
// while 60 of 180 means left.
test.each([
  ['at the end of a narrow column', 180, 800],
  ['in the left half of a column', 60, 0],
])('beside the text of a wide window nothing stays empty: a picture %s', (_, right, shown) => {
  const [placed] = inWindow([picture(100, right, 0)], {}, { widthPx: 900, paperPx: 600, columnPx: 280 }).children
  expect((placed as PictureNode).horizontalPosition!.offsetPx).toBe(shown)
})

const tabStops = (positionPt: number) => [{ positionPt, alignment: 'left' as const }]

// 150 points are 200 pixels: a fifth of the window, 72, plus a fifth of the remaining 128 gives
// 97.6 pixels, or 73.2 points.
test.each([
  [20, 20],
  [150, 73.2],
  [400, 123.2],
])('an indent of %i points leaves room for the text of a narrow window', (leftIndentPt, shown) => {
  const item = { leftIndentPt, firstLineIndentPt: -18, tabStops: tabStops(leftIndentPt) }
  for (const format of [{ leftIndentPt }, item]) {
    expect(inWindow([], format).format!.leftIndentPt).toBeCloseTo(shown)
  }
})

// Half the window, 180 pixels or 135 points, is the limit here. The old stop has to be cleared, or
// merging would leave two.
test.each([
  [113, 113],
  [200, 135],
])('behind the names of a form, lines begin at their stop: at %i points, in a narrow window at %i', (place, shown) => {
  const format = { leftIndentPt: place, firstLineIndentPt: -place, tabStops: tabStops(place) }
  const narrow = inWindow([], format).format!
  expect(narrow).toMatchObject({ leftIndentPt: shown, firstLineIndentPt: -shown })
  expect(mergeTabStops(narrow.tabStops)).toEqual(tabStops(shown))
})
