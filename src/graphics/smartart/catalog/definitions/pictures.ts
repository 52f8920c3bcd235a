/*
 * Builds the layouts that centre on pictures and those that look like cards, in two tables of
 * functions keyed by family name. Entries set parts from `lists` into frames and hand them to a
 * row, column or grid. Where the place of a part depends on the number of items, as in `callouts`
 * and the spiral, a whole arrangement is made for each count, `nth` ties each part to its item,
 * and `byCount` gets the list to choose from. The text cards share the builders `cards` and
 * `wideCards`, which take the parts that differ.
 */
import {
  byCount,
  column,
  composed,
  diagram,
  flowPart,
  frame,
  type Frame,
  grid,
  isOdd,
  item,
  nth,
  type Part,
  row,
  when,
} from './build'
import { alternating, box, type Definitions, details, picture, plain, text } from './lists'
import { dots } from './processes'

/** A large picture for the first item, and smaller round ones for the others. */
function callouts(isRound: boolean): DefinitionFor {
  // The arrangements are listed in order of their count, starting at 1.
  const arrangements = [1, 2, 3, 4, 5, 6, 7, 8].map((count) => {
    // At least 1, because the sizes below divide by it and a single item has no others.
    const others = Math.max(1, count - 1)
    // Two others would have room for 0.46 each and are held at 0.3; seven get 0.92 / 7 = 0.131.
    // This stays below the step of 0.96 / others, so they do not overlap.
    const size = Math.min(0.3, 0.92 / others)
    const first: Part[] = [
      nth(1, picture([0, 0, 0.5, 1], { shape: isRound ? 'ellipse' : 'rect', square: 'l' })),
      nth(
        1,
        text(isRound ? [0.1, 0.56, 0.3, 0.25] : [0.02, 0.62, 0.42, 0.3], {
          name: 'title',
          text: 'all',
          style: 'node1',
        }),
      ),
    ]
    const rest = Array.from({ length: count - 1 }, (_, i): Part[] => {
      // Spreads the centres evenly around 0.5: three others stand at 0.18, 0.5 and 0.82.
      const middle = 0.5 + (i - (others - 1) / 2) * (0.96 / others)
      // Beside a round picture the small ones follow its edge: 0.47 at middle height, and 0.47 -
      // 0.12 * 0.32 * 2 = 0.393 for a centre at 0.18. Beside a rectangle they share one left edge.
      const left = isRound ? 0.47 - 0.12 * Math.abs(middle - 0.5) * 2 : 0.44
      // The frame is 1.6 times as wide as high, so dividing by 1.6 makes the picture as wide as it
      // is high. The number has to match the `ratio` given to `frame` below.
      const at: Frame = [left, middle - size / 2, size / 1.6, size]
      // Item 1 is the large picture, so the others start at 2. The caption begins 0.02 after its
      // picture, and its width makes it end at 1.
      return [
        nth(i + 2, picture(at, { name: 'picture', shape: 'ellipse', square: 'ctr' })),
        nth(
          i + 2,
          text([left + size / 1.6 + 0.02, middle - size / 2, 0.98 - left - size / 1.6, size], {
            name: 'caption',
            text: 'all',
            align: 'l',
          }),
        ),
      ]
    }).flat()
    return [...first, ...rest]
  })
  return frame(byCount(arrangements), { ratio: 1.6 })
}
type DefinitionFor = ReturnType<typeof frame>

const photo = (options: Parameters<typeof picture>[1] = {}) => picture([0, 0, 1, 0.7], options)

/** A circle with a picture, and the texts below it. */
const member = (shape: string): Part[] => [
  picture([0.12, 0, 0.76, 0.56], { shape, square: 'ctr' }),
  text([0, 0.6, 1, 0.15], { anchor: 'mid' }),
  details([0.04, 0.76, 0.92, 0.24], { anchor: 't', align: 'ctr', hasBullets: false }),
]

/**
 * `as const` keeps the anchor as the literal `t` instead of any string. Spread after other options
 * it would override their anchor.
 */
const small = { anchor: 't', hasBullets: false } as const

/** Cards with a line, of which the most have a sign above the title. */
const cards = (sign: readonly Part[], top: number, isSide: boolean) =>
  diagram(
    row(
      item([
        plain(isSide ? [0, 0, 0.012, 1] : [0, 0, 0.22, 0.012], { name: 'line', style: 'node1' }),
        ...sign,
        text([0.06, top, 0.94, 0.2], { align: 'l', anchor: 'b' }),
        details([0.06, top + 0.22, 0.94, 0.78 - top], { align: 'l', ...small }),
      ]),
      { gap: 0.12, most: 0.45 },
    ),
  )

/** Wide cards one below the other. */
const wideCards = (parts: readonly Part[]) => diagram(column(item(parts), { gap: 0.12, most: 0.45 }))

const number = (at: Frame) => text(at, { text: 'number', align: 'l' })
/**
 * Two marks, each 0.42 of the given width, the second starting at 0.55, which leaves 0.13 between
 * them. Their names differ so that the two nodes can be told apart.
 */
const quote = (at: Frame): Part[] => [
  plain([at[0], at[1], at[2] * 0.42, at[3]], { name: 'mark1', shape: 'teardrop', style: 'node1', rotation: 270 }),
  plain([at[0] + at[2] * 0.55, at[1], at[2] * 0.42, at[3]], {
    name: 'mark2',
    shape: 'teardrop',
    style: 'node1',
    rotation: 270,
  }),
]

export const PICTURES: Definitions = {
  AccentedPicture: () => callouts(false),
  CircularPictureCallout: () => callouts(true),
  SnapshotPictureList: () =>
    diagram(
      row(
        item([
          plain([0, 0, 0.66, 0.82], { name: 'frame', style: 'bgAcc1' }),
          picture([0.03, 0.04, 0.6, 0.74], {}),
          text([0, 0.85, 0.66, 0.15], { align: 'l' }),
          details([0.69, 0.04, 0.31, 0.78], { anchor: 't' }),
        ]),
        { gap: 0.06 },
      ),
    ),
  // Each frame takes up part of the space left by the ones before, with a small gap between. With
  // fewer than five items the later places stay empty.
  SpiralPicture: () => {
    const spiral: readonly Frame[] = [
      [0, 0, 0.6, 1],
      [0.61, 0, 0.39, 0.6],
      [0.76, 0.615, 0.24, 0.385],
      [0.61, 0.77, 0.14, 0.23],
      [0.61, 0.615, 0.14, 0.14],
    ]
    // The caption covers the lowest 32 percent of its picture: for the second frame, 0.6 high, it
    // runs from 0.408 to 0.6.
    const one = (count: number) =>
      spiral.slice(0, count).flatMap((at, i) => [
        nth(i + 1, picture(at, { name: 'picture' })),
        nth(
          i + 1,
          text([at[0], at[1] + at[3] * 0.68, at[2], at[3] * 0.32], {
            name: 'title',
            text: 'all',
            style: 'trBgShp',
            shape: 'rect',
          }),
        ),
      ])
    return frame(byCount([1, 2, 3, 4, 5].map(one)), { ratio: 1.62 })
  },
  CaptionedPictures: () =>
    diagram(
      grid(
        item([
          plain([0, 0, 1, 1], { name: 'card', style: 'bgAcc1' }),
          picture([0.05, 0.04, 0.9, 0.62], {}),
          text([0.05, 0.67, 0.9, 0.13], {}),
          details([0.05, 0.8, 0.9, 0.18], { align: 'ctr', ...small }),
        ]),
        { ratio: 0.85, gap: 0.1 },
      ),
    ),
  BendingPictureCaption: () =>
    diagram(
      grid(item([picture([0, 0, 0.92, 0.88]), box([0.22, 0.72, 0.78, 0.28], { text: 'all' })]), {
        ratio: 1.2,
        gap: 0.1,
      }),
    ),
  BendingPictureSemiTransparentText: () =>
    diagram(
      grid(item([picture([0, 0, 1, 1]), box([0, 0.7, 1, 0.24], { text: 'all', style: 'trBgShp' })]), {
        ratio: 1.15,
        gap: 0.08,
      }),
    ),
  BendingPictureBlocks: () =>
    diagram(
      grid(item([picture([0.3, 0, 0.7, 1]), box([0, 0.4, 0.42, 0.6], { text: 'all' })]), { ratio: 1.45, gap: 0.1 }),
    ),
  // The handles place the tip of the callout from its centre, as shares of its size: 0.2 to the
  // right and 0.62 up. That is 0.12 above its upper edge, about 0.034 of the item, so the tip at
  // 0.686 just enters the picture, which ends at 0.7.
  BendingPictureCaptionList: () =>
    diagram(
      grid(
        item([
          photo(),
          box([0.06, 0.72, 0.88, 0.28], { text: 'all', shape: 'wedgeRectCallout', handles: [0.2, -0.62] }),
        ]),
        { ratio: 1.1, gap: 0.12 },
      ),
    ),
  TitledPictureBlocks: () =>
    diagram(
      grid(
        item([
          text([0, 0, 1, 0.18], { align: 'l', anchor: 'b' }),
          plain([0.3, 0.2, 0.7, 0.76], { name: 'card', style: 'solidFgAcc1' }),
          details([0.45, 0.22, 0.54, 0.72], small),
          picture([0, 0.28, 0.42, 0.72], {}),
        ]),
        { ratio: 1.25, gap: 0.1 },
      ),
    ),
  PictureGrid: () =>
    diagram(
      grid(item([text([0, 0, 1, 0.17], { text: 'all' }), picture([0, 0.18, 1, 0.82])]), { ratio: 0.95, gap: 0.08 }),
    ),
  PictureAccentBlocks: () =>
    diagram(
      grid(item([text([0, 0, 0.2, 1], { text: 'all', rotation: 270, turnsText: true }), picture([0.2, 0, 0.8, 1])]), {
        ratio: 1.2,
        gap: 0.05,
      }),
    ),
  // In mirrored rows the large circle moves from 0.34 to 0.3 and the picture from 0.06 to 0.7, so
  // the large circles stay near the middle.
  AlternatingPictureCircles: () =>
    diagram(
      column(
        item(
          alternating([
            picture([0.06, 0.08, 0.24, 0.84], { shape: 'ellipse', square: 'ctr' }),
            box([0.34, 0, 0.36, 1], { shape: 'ellipse', text: 'all', square: 'ctr' }),
          ]),
        ),
        { ratio: 3, gap: 0.08 },
      ),
    ),
  TitlePictureLineup: () =>
    diagram(
      row(
        item([
          plain([0, 0, 0.006, 1], { name: 'line', style: 'alignNode1' }),
          text([0.04, 0, 0.96, 0.14], { align: 'l' }),
          picture([0.04, 0.16, 0.96, 0.42]),
          details([0.04, 0.6, 0.96, 0.4], small),
        ]),
        { gap: 0.06 },
      ),
    ),
  PictureLineup: () =>
    diagram(
      row(
        item([
          picture([0.03, 0, 0.97, 0.6]),
          plain([0, 0, 0.006, 1], { name: 'line', style: 'alignNode1' }),
          text([0.03, 0.63, 0.97, 0.37], { text: 'all', anchor: 't' }),
        ]),
        {
          gap: 0.03,
        },
      ),
    ),
  // The back shape has the size of the text box but lies 0.02 further left and up, so it shows as
  // an edge along two sides.
  FramedTextPicture: () =>
    diagram(
      grid(
        item([
          picture([0, 0, 0.68, 0.82]),
          plain([0.36, 0.46, 0.6, 0.48], { name: 'back', style: 'node1' }),
          box([0.38, 0.48, 0.6, 0.48], { text: 'all', style: 'fgAcc1' }),
        ]),
        { ratio: 1.35, gap: 0.08 },
      ),
    ),
  BubblePictureList: () =>
    diagram(
      row(
        item([
          picture([0, 0, 1, 0.7], { shape: 'ellipse', square: 'ctr' }),
          text([0, 0.74, 1, 0.26], { text: 'all', anchor: 't' }),
        ]),
        { ratio: 0.78, gap: 0.06 },
      ),
    ),
}

export const CARDS: Definitions = {
  // The line runs once through the middle of the whole diagram, behind the dots, which are centred
  // at 0.5. Texts stand above it for odd items and below it for even ones.
  AlternatingCircleProcess: () =>
    frame([
      plain([0, 0.497, 1, 0.008], { name: 'line', style: 'bgShp' }),
      flowPart(
        [0.01, 0, 0.98, 1],
        row(
          item(
            alternatingDown([
              text([0, 0, 1, 0.12], { anchor: 'b' }),
              details([0.02, 0.13, 0.96, 0.22], { ...small, align: 'ctr' }),
              plain([0.1, 0.38, 0.8, 0.24], { name: 'dot', shape: 'ellipse', square: 'ctr' }),
              text([0.1, 0.38, 0.8, 0.24], { text: 'number', style: 'node1' }),
            ]),
          ),
          { gap: 0.06 },
        ),
      ),
    ]),
  NumberedDotsHorizontal: () =>
    dots([
      plain([0.3, 0.12, 0.4, 0.24], { name: 'dot', shape: 'ellipse', square: 'ctr' }),
      text([0.3, 0.12, 0.4, 0.24], { text: 'number', style: 'node1' }),
    ]),
  NumberedDotsVertical: () =>
    dots(
      [
        plain([0.01, 0.14, 0.1, 0.72], { name: 'dot', shape: 'ellipse', square: 'ctr' }),
        text([0.01, 0.14, 0.1, 0.72], { text: 'number', style: 'node1' }),
      ],
      { isDown: true },
    ),
  SmallDotsHorizontal: () => dots([plain([0.4, 0.21, 0.2, 0.07], { name: 'dot', shape: 'ellipse', square: 'ctr' })]),
  SmallDotsVertical: () =>
    dots([plain([0.03, 0.38, 0.06, 0.24], { name: 'dot', shape: 'ellipse', square: 'ctr' })], { isDown: true }),
  MeetTheTeam: () => diagram(grid(item(member('rect')), { ratio: 0.72, gap: 0.14 })),
  MeetTheTeamOval: () => diagram(grid(item(member('ellipse')), { ratio: 0.72, gap: 0.14 })),
  MeetTheTeamCard: () =>
    diagram(
      grid(
        item([
          plain([0, 0, 1, 1], { name: 'card', shape: 'roundRect', style: 'bgAcc1', handles: [0.06] }),
          picture([0.04, 0.1, 0.32, 0.8], { shape: 'roundRect', handles: [0.08], square: 'l' }),
          text([0.42, 0.1, 0.56, 0.3], { align: 'l', anchor: 'b' }),
          details([0.42, 0.42, 0.56, 0.5], { align: 'l', ...small }),
        ]),
        { ratio: 2.2, gap: 0.08 },
      ),
    ),
  MeetTheTeamCardVertical: () =>
    diagram(
      grid(
        item([
          plain([0, 0, 1, 1], { name: 'card', style: 'bgAcc1' }),
          text([0.06, 0.04, 0.88, 0.14], { align: 'l', anchor: 'b' }),
          details([0.06, 0.19, 0.88, 0.2], { align: 'l', ...small }),
          picture([0, 0.42, 1, 0.58]),
        ]),
        { ratio: 0.62, gap: 0.1 },
      ),
    ),
  // The second argument is the top of the title and has to lie below the sign: the number ends at
  // 0.16, the title starts at 0.18. The details follow at top + 0.22 = 0.4 and fill the rest down
  // to 1.
  TextCardSideLineNumbered: () => cards([number([0.06, 0, 0.4, 0.16])], 0.18, true),
  TextCardSideLineIcon: () => cards([picture([0.06, 0.01, 0.2, 0.15], { square: 'l' })], 0.18, true),
  TextCardSideLineQuote: () => cards(quote([0.07, 0.03, 0.14, 0.08]), 0.14, true),
  TextCardShortLine: () => cards([], 0.04, false),
  TextCardShortLineNumber: () => cards([number([0.06, 0.04, 0.4, 0.16])], 0.22, false),
  TextCardShortLineQuote: () => cards(quote([0.07, 0.07, 0.14, 0.08]), 0.18, false),
  TextCardSideLineWideImage: () =>
    wideCards([
      picture([0, 0, 0.3, 1]),
      plain([0.33, 0, 0.005, 1], { name: 'line', style: 'node1' }),
      text([0.36, 0, 0.64, 0.36], { align: 'l', anchor: 'b' }),
      details([0.36, 0.38, 0.64, 0.62], { align: 'l', ...small }),
    ]),
  TextCardShortLineWide: () =>
    wideCards([
      plain([0, 0, 0.1, 0.02], { name: 'line', style: 'node1' }),
      text([0, 0.05, 0.32, 0.9], { align: 'l', anchor: 't' }),
      details([0.36, 0.05, 0.64, 0.9], { align: 'l', ...small }),
    ]),
  HorizontalActionList: () =>
    diagram(
      row(
        item([
          box([0, 0, 1, 0.24]),
          details([0, 0.24, 1, 0.76], { shape: 'rect', style: 'alignAccFollowNode1', forDetails: false, ...small }),
        ]),
        {
          gap: 0.05,
          most: 0.45,
        },
      ),
    ),
  // The dot and the number have the same frame, so the number lands in the circle; change both
  // together.
  NumberedTitleCardList: () =>
    diagram(
      row(
        item([
          plain([0, 0, 1, 1], { name: 'card', style: 'alignAccFollowNode1' }),
          plain([0.36, 0.08, 0.28, 0.24], { name: 'dot', shape: 'ellipse', square: 'ctr' }),
          text([0.36, 0.08, 0.28, 0.24], { text: 'number', name: 'number01', style: 'node1' }),
          text([0.06, 0.36, 0.88, 0.58], { text: 'all', anchor: 't' }),
          plain([0, 0.985, 1, 0.015], { name: 'line', style: 'node1' }),
        ]),
        { gap: 0.08, most: 0.45 },
      ),
    ),
  NumberedTitleList: () =>
    diagram(
      row(
        item([
          number([0, 0, 1, 0.24]),
          plain([0, 0.26, 1, 0.012], { name: 'line', style: 'node1' }),
          text([0, 0.3, 1, 0.7], { text: 'all', align: 'l', anchor: 't' }),
        ]),
        { gap: 0.1, most: 0.45 },
      ),
    ),
}

/** Every second item stands upside down. */
function alternatingDown(parts: readonly Part[]) {
  // Only the frames change. Unlike in `alternating`, the mirrored flag is not touched, so the
  // shapes themselves are built as before.
  const turned = parts.map((one): Part => {
    const [left, top, width, height] = one.at
    // Reflection would put the details above their title, so these two are moved down by 0.64
    // instead: the title from 0 to 0.64, the details from 0.13 to 0.77. The dot is reflected and
    // stays, as 1 - 0.38 - 0.24 = 0.38. The test goes by name, so a title named otherwise would be
    // reflected.
    const isText = one.name === 'title' || one.name === 'details'
    // Titles stay above their details.
    return { ...one, at: [left, isText ? top + 0.64 : 1 - top - height, width, height] }
  })
  return when(isOdd, composed(parts), composed(turned))
}
