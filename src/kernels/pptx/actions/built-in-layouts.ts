/*
 * Turns a fixed table of slide arrangements into empty text elements measured for one deck. The
 * table holds each box as shares of the slide, so one set of numbers serves any slide size. The
 * exported function multiplies the shares by the deck's width and height and builds the text
 * styles on the deck's plain style. The table of format names has the same keys as the table of
 * places, so a new arrangement needs an entry in both.
 */
import type { PptxDocument, PptxTextElement } from '@/presentation/model'
import { plainRunStyle } from '../edit/deck-styles'
import { styledRun } from './text'

export interface BuiltInPlace extends Omit<PptxTextElement, 'id' | 'tags'> {
  /** The kind of placeholder that the place stands for. */
  readonly role: string
}

/**
 * Fractions from 0 to 1: on a slide 1280 wide, an x of 0.07 becomes 89.6 and a width of 0.86
 * becomes 1100.8, which leaves 89.6 on the right as well.
 */
type Share = readonly [x: number, y: number, width: number, height: number]

interface Place {
  readonly role: string
  readonly name: string
  readonly box: Share
  readonly size: number
  readonly isCentered?: boolean
  readonly isList?: boolean
}

const title: Place = { role: 'title', name: 'Title', box: [0.07, 0.06, 0.86, 0.16], size: 36 }
const content = (box: Share, name = 'Content'): Place => ({ role: 'body', name, box, size: 20, isList: true })
const heading = (box: Share): Place => ({ role: 'body', name: 'Heading', box, size: 22 })

/** Places as shares of the slide, in the order in which they are filled in and read aloud. */
export const BUILT_IN_PLACES: Readonly<Record<string, readonly Place[]>> = {
  title: [
    { role: 'title', name: 'Title', box: [0.12, 0.24, 0.76, 0.26], size: 48, isCentered: true },
    { role: 'subTitle', name: 'Subtitle', box: [0.12, 0.53, 0.76, 0.16], size: 24, isCentered: true },
  ],
  titleContent: [title, content([0.07, 0.26, 0.86, 0.62])],
  twoContent: [title, content([0.07, 0.26, 0.42, 0.62]), content([0.51, 0.26, 0.42, 0.62])],
  comparison: [
    title,
    heading([0.07, 0.25, 0.42, 0.1]),
    content([0.07, 0.36, 0.42, 0.52]),
    heading([0.51, 0.25, 0.42, 0.1]),
    content([0.51, 0.36, 0.42, 0.52]),
  ],
  sectionHeader: [
    { role: 'title', name: 'Title', box: [0.07, 0.34, 0.86, 0.22], size: 40 },
    { role: 'body', name: 'Text', box: [0.07, 0.58, 0.86, 0.16], size: 20 },
  ],
  titleOnly: [title],
  blank: [],
}

/** The format's names for the built-in layouts. */
export const LAYOUT_TYPES: Readonly<Record<string, string>> = {
  title: 'title',
  titleContent: 'obj',
  sectionHeader: 'secHead',
  twoContent: 'twoObj',
  comparison: 'twoTxTwoObj',
  titleOnly: 'titleOnly',
  blank: 'blank',
}

export function builtInLayouts(deck: PptxDocument): Readonly<Record<string, readonly BuiltInPlace[]>> {
  const { width, height } = deck.slideSize
  const plain = plainRunStyle(deck)
  // Plain titles stand in the middle of their box and centred ones at its bottom, just above the
  // subtitle; all other text starts at the top.
  const element = ({ role, name, box, size, isCentered, isList }: Place): BuiltInPlace => {
    const [x, y, w, h] = box
    // "+mj-lt" refers to the theme's major Latin font, so titles follow a change of theme.
    const font = role === 'title' ? { fontFamily: '+mj-lt' } : {}
    // The paragraph has no runs yet, so its end style has to carry the size too.
    const style = styledRun(plain, { fontSize: size, ...font }, deck)
    return {
      role,
      type: 'text',
      name,
      x: width * x,
      y: height * y,
      width: width * w,
      height: height * h,
      padding: { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 },
      verticalAlign: role === 'title' && !isCentered ? 'ctr' : isCentered && role === 'title' ? 'b' : 't',
      defaultRunStyle: style,
      paragraphs: [
        {
          runs: [],
          endRunStyle: style,
          ...(isCentered && { align: 'ctr' }),
          ...(isList && { bullet: true, bulletChar: '•', marginLeft: 24, indent: -24 }),
        },
      ],
    }
  }
  return Object.fromEntries(Object.entries(BUILT_IN_PLACES).map(([name, places]) => [name, places.map(element)]))
}
