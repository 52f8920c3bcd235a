import { isEqual } from '@/schema'
import {
  changedParagraphs,
  changedPieces,
  type DrawingmlDiagramData,
  SharedSizes,
  showChanges,
  shrunkBy,
  shrunkSize,
  type WrittenText,
} from '@/graphics/smartart'
import {
  type PptxElement,
  type PptxParagraph,
  type PptxRun,
  type PptxRunStyle,
  type PptxTextElement,
  type PptxTheme,
  themeColorDigits,
} from '@/presentation/model'
import { groundOfFill, legibleParagraphs, legibleStyle } from '../edit/legible'
import { retheme } from '../edit/themed'

const textOf = ({ runs }: PptxParagraph) => runs.map(({ text }) => text).join('')
const linesOf = ({ paragraphs }: PptxTextElement) => paragraphs.map(textOf).join('\n')

/** The paragraph with another text; its runs keep their links and looks. */
function withText(paragraph: PptxParagraph, text: string): PptxParagraph {
  if (text === textOf(paragraph)) return paragraph
  const { runs, endRunStyle = {} } = paragraph
  if (runs.length === 0) return { ...paragraph, runs: [{ ...endRunStyle, text }] }
  const pieces = changedPieces(
    runs.map((run) => run.text),
    text,
  )
  const kept = runs.flatMap((run, index): PptxRun[] => (pieces[index] ? [{ ...run, text: pieces[index] }] : []))
  return { ...paragraph, runs: kept.length > 0 ? kept : [{ ...runs[0]!, text }] }
}

/**
 * Shapes that came from another editor don't say which nodes they show: those whose texts they say. Gives the diagram with
 * these connections, and the shapes under their names.
 */
function withShownNodes(shapes: readonly PptxElement[], data: DrawingmlDiagramData) {
  const nodes = data.nodes?.filter(({ text }) => text) ?? []
  const connections = [...(data.connections ?? [])]
  const named = shapes.map((shape, index): PptxElement => {
    if (shape.type !== 'text') return shape
    const lines = linesOf(shape)
    const textUpTo = (from: number, end: number) =>
      nodes
        .slice(from, end)
        .map(({ text }) => text)
        .join('\n')
    for (const from of nodes.keys()) {
      let end = from + 1
      while (end < nodes.length && textUpTo(from, end).length < lines.length) end++
      if (textUpTo(from, end) !== lines) continue
      const targetId = `shape ${index}`
      for (const [targetOrder, { id }] of nodes.splice(from, end - from).entries()) {
        connections.push({ id: `${targetId} ${targetOrder}`, type: 'presOf', sourceId: id, targetId, targetOrder })
      }
      return { ...shape, diagramShapeId: targetId }
    }
    return shape
  })
  return { named, data: { ...data, connections } }
}

/** The shapes of a stored drawing with other texts. Nothing when one doesn't say what its nodes do. */
export function withNewTexts(
  shapes: readonly PptxElement[],
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
): PptxElement[] | undefined {
  const texts = shapes.filter(({ type }) => type === 'text')
  if (texts.length > 0 && texts.every(({ diagramShapeId }) => diagramShapeId === undefined)) {
    // A shape that says nothing is found again only by its name.
    const said = new Set(before.nodes?.flatMap(({ id, text }) => (text ? [id] : [])))
    if (after.nodes?.some(({ id, text }) => said.has(id) !== Boolean(text))) return undefined
    const { named, data } = withShownNodes(shapes, before)
    if (!named.some(({ diagramShapeId }) => diagramShapeId)) return undefined
    return withNewTexts(named, data, after)?.map((shape) => {
      const { diagramShapeId: _, ...nameless } = shape
      return nameless as PptxElement
    })
  }
  if (
    !showChanges(
      before,
      after,
      texts.map(({ diagramShapeId }) => diagramShapeId),
    )
  )
    return undefined
  const sizes = new SharedSizes(before)
  const changed: PptxElement[] = []
  for (const shape of shapes) {
    if (shape.type !== 'text') {
      changed.push(shape)
      continue
    }
    const { paragraphs, diagramShapeId } = shape
    const next = changedParagraphs(before, after, diagramShapeId, paragraphs.map(textOf))
    if (!next) return undefined
    const now = { ...shape, paragraphs: next.map(({ text, from }) => withText(paragraphs[from]!, text)) }
    const isSame = linesOf(now) === linesOf(shape)
    changed.push(isSame ? shape : now)
    if (!isSame) sizes.shrink(diagramShapeId, letterSize(shape), shrinking(now, shape))
  }
  return changed.map((shape, index) =>
    shape.type === 'text' ? shrunk(shape, sizes.shareOf(shape.diagramShapeId, letterSize(shapes[index]!))) : shape,
  )
}

const sizeIn = ({ defaultRunStyle }: PptxTextElement, { fontSize }: PptxRunStyle) =>
  fontSize ?? defaultRunStyle?.fontSize ?? 18

const writtenIn = (shape: PptxTextElement): WrittenText[] =>
  shape.paragraphs.map((paragraph) => {
    const { runs, endRunStyle, marginLeft = 0, lineSpacing } = paragraph
    const [first = endRunStyle ?? {}] = runs
    const { fontFamily, bold = false } = { ...shape.defaultRunStyle, ...first }
    return {
      text: textOf(paragraph),
      fontSize: Math.max(...(runs.length ? runs : [first]).map((run) => sizeIn(shape, run))) / 0.75,
      ...(fontFamily && { fontFamily }),
      isBold: bold,
      indent: marginLeft,
      lineSpacing: lineSpacing?.unit === 'percent' ? lineSpacing.value / 100 : 1,
    }
  })

/** How much smaller letters must be when the text takes more room than the old one did. */
function shrinking(shape: PptxTextElement, old: PptxTextElement): number {
  const { width, height, padding = {} } = shape
  const { left = 0, right = 0, top = 0, bottom = 0 } = padding
  return shrunkBy(writtenIn(old), writtenIn(shape), { width: width - left - right, height: height - top - bottom })
}

function shrunk(shape: PptxTextElement, share: number): PptxTextElement {
  if (share === 1) return shape
  const smaller = (run: PptxRun): PptxRun => ({ ...run, fontSize: shrunkSize(sizeIn(shape, run), share) })
  return { ...shape, paragraphs: shape.paragraphs.map((one) => ({ ...one, runs: one.runs.map(smaller) })) }
}

/** Shapes in the fonts of a new theme, with letters that still fit. Those that were of one size stay so. */
export function inNewFonts(shapes: readonly PptxElement[], old: PptxTheme): readonly PptxElement[] {
  const sizes = new SharedSizes()
  for (const shape of shapes) {
    const before = retheme(shape, old)
    if (shape.type !== 'text' || before.type !== 'text' || before === shape) continue
    sizes.shrink(undefined, letterSize(shape), shrinking(shape, before))
  }
  return shapes.map((shape) =>
    shape.type === 'text' ? shrunk(shape, sizes.shareOf(undefined, letterSize(shape))) : shape,
  )
}

const LOOK = [
  'fill',
  'fillGradient',
  'fillImage',
  'border',
  'borderWidth',
  'line',
  'shadow',
  'threeD',
  'opacity',
] as const
/** Which colours of the theme that look has. */
function themedLook({ themeRefs = {} }: PptxElement): Pick<PptxElement, 'themeRefs'> {
  const refs = Object.entries(themeRefs).filter(([path]) => LOOK.some((field) => field === path.split('.')[0]))
  return refs.length ? { themeRefs: Object.fromEntries(refs) } : {}
}
const NO_LINK = { hyperlink: undefined, hyperlinkAction: undefined, underline: undefined }

const RIGHT_TO_LEFT = /[\u0590-\u08ff]/

/** Each line as a paragraph: lines are laid out one by one, without the blanks at their ends. */
function linesIn(paragraph: PptxParagraph): PptxParagraph[] {
  const lines: PptxRun[][] = [[]]
  for (const run of paragraph.runs) {
    if (run.text === '\n') lines.push([])
    else lines.at(-1)!.push(run)
  }
  return lines.map((runs) => ({ ...paragraph, runs }))
}

/** Without the bullet that lines have as a letter once they were laid out. */
function withoutBullet(line: PptxParagraph): PptxParagraph {
  const [first, ...rest] = line.runs
  if (!first?.text.startsWith('• ')) return line
  const text = first.text.slice(2)
  return { ...line, runs: text ? [{ ...first, text }, ...rest] : rest }
}

/** The lines that texts were written in. Equal ones are given in their order: each may lead elsewhere. */
class WrittenLines {
  private readonly lines = new Map<string, PptxParagraph[]>()

  constructor(paragraphs: readonly PptxParagraph[]) {
    for (const line of paragraphs.flatMap(linesIn).map(withoutBullet)) {
      const text = textOf(line).trim()
      this.lines.set(text, [...(this.lines.get(text) ?? []), line])
    }
  }

  get hasRightToLeft(): boolean {
    return [...this.lines.values()].flat().some(({ rtl }) => rtl)
  }

  take(text: string): PptxParagraph | undefined {
    const [first, ...others] = this.lines.get(text) ?? []
    if (others.length > 0) this.lines.set(text, others)
    return first
  }
}

/** A run with what it doesn't say itself. What it does say, such as a colour, isn't the theme's that stood there. */
function over({ themeRefs: plainRefs = {}, ...plain }: PptxRunStyle, { themeRefs: ownRefs, ...run }: PptxRun): PptxRun {
  const inherited = Object.entries(plainRefs).filter(([field]) => run[field as keyof typeof run] === undefined)
  const themeRefs = { ...Object.fromEntries(inherited), ...ownRefs }
  return { ...plain, ...run, ...(Object.keys(themeRefs).length && { themeRefs }) }
}

/** A paragraph that was laid out, with the runs that its text was written in. Its size fits the shape, so it stays. */
function asWritten(paragraph: PptxParagraph, written: readonly WrittenLines[], look: PptxRunStyle = {}): PptxParagraph {
  const text = textOf(paragraph)
  const bullet = /^• /.exec(text)?.[0] ?? ''
  let old: PptxParagraph | undefined
  for (const lines of written) old ??= lines.take(text.slice(bullet.length).trim())
  const plain = { ...paragraph.runs[0], ...look }
  // New texts have the direction of the others.
  const isRightToLeft = old ? old.rtl : RIGHT_TO_LEFT.test(text) && written.some(({ hasRightToLeft }) => hasRightToLeft)
  const direction = isRightToLeft && { rtl: true, align: paragraph.align === 'ctr' ? ('ctr' as const) : ('r' as const) }
  if (!old || old.runs.length === 0) {
    const runs = paragraph.runs.map((run): PptxRun => {
      const { fontFamily, ...refs } = run.themeRefs ?? {}
      const themeRefs = { ...refs, ...(fontFamily && !look.fontFamily && { fontFamily }), ...look.themeRefs }
      const { themeRefs: _, ...plainRun } = run
      return { ...plainRun, ...look, ...(Object.keys(themeRefs).length && { themeRefs }) }
    })
    return { ...paragraph, ...direction, runs }
  }
  const { fontSize } = plain
  const runs = old.runs.map((run) => ({ ...over(plain, run), ...(fontSize && { fontSize }) }))
  return {
    ...paragraph,
    ...direction,
    runs: bullet ? [{ ...runs[0]!, ...NO_LINK, text: bullet }, ...runs] : runs,
  }
}

/** Shapes that were laid out, with the links, fonts and directions that the diagram's texts are written with. */
export function withWrittenTexts(shapes: readonly PptxElement[], texts: readonly PptxParagraph[]): PptxElement[] {
  const written = [new WrittenLines(texts)]
  return shapes.map((shape) => (shape.type === 'text' ? withWritten(shape, written) : shape))
}

/** What letters say beyond their looks: where they lead, and that they stand above or below the line. */
const CONTENT = ['text', 'hyperlink', 'hyperlinkAction', 'hyperlinkTooltip', 'baseline', 'language'] as const

/** Shapes in another style, with the links of their texts. */
export function withOldContent(shapes: readonly PptxElement[], before: readonly PptxElement[]): PptxElement[] {
  const contentOf = (run: PptxRun) =>
    ({ ...only(run, CONTENT), ...(run.hyperlink && run.underline && { underline: true }) }) as unknown as PptxRun
  const texts = before.flatMap((shape) => (shape.type === 'text' ? shape.paragraphs : []))
  return withWrittenTexts(
    shapes,
    texts.map(({ rtl, runs }) => ({ ...(rtl && { rtl }), runs: runs.map(contentOf) })),
  )
}

const withWritten = (shape: PptxTextElement, written: readonly WrittenLines[]): PptxTextElement => ({
  ...shape,
  paragraphs: shape.paragraphs.map((paragraph) => asWritten(paragraph, written)),
})

/** Half a pixel: saved places are rounded. */
const standsAt = (one: PptxElement, other: PptxElement): boolean =>
  one.type === other.type &&
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) < 0.5)

/** Whether shapes stand as they are laid out here: nobody has moved them, and they came with no file of another program. */
export const isAsDrawn = (shapes: readonly PptxElement[], drawn: readonly PptxElement[]): boolean =>
  drawn.length === shapes.length && drawn.every((shape, index) => standsAt(shape, shapes[index]!))

const letterSize = (shape: PptxElement) =>
  shape.type === 'text' ? Math.max(...writtenIn(shape).map(({ fontSize }) => fontSize)) : 0

/** Whether their letters are as large as they are laid out here, too. */
export const isWrittenAsDrawn = (shapes: readonly PptxElement[], drawn: readonly PptxElement[]): boolean =>
  isAsDrawn(shapes, drawn) &&
  drawn.every((shape, index) => Math.abs(letterSize(shape) - letterSize(shapes[index]!)) < 0.5)

/**
 * Shapes that were laid out anew, in the colours and letters that they had before, with the links of their texts. New ones
 * look like those that would have been drawn as they are: `drawn` is the diagram before the change, laid out as well.
 */
export function withOldLooks(
  shapes: readonly PptxElement[],
  before: readonly PptxElement[],
  drawn: readonly PptxElement[],
): PptxElement[] {
  const latest = before.toReversed()
  const byName = new Map(latest.map((shape) => [shape.diagramShapeId, shape]))
  // A text and the shape behind it may have the same name.
  const byKind = new Map(latest.map((shape) => [`${shape.type} ${shape.diagramShapeId}`, shape]))
  const known = ({ diagramShapeId: name, type }: PptxElement) =>
    name === undefined ? undefined : (byKind.get(`${type} ${name}`) ?? byName.get(name))
  const lookOf = (shape: PptxElement) => {
    const [line] = shape.type === 'text' ? shape.paragraphs : []
    return JSON.stringify([shape.type, only(shape, LOOK), line?.align, line?.indent !== undefined])
  }
  // Lines of a list and the shape behind them share a name here, and lose it when they are saved.
  const nameOf = ({ type, diagramShapeId }: PptxElement) => `${type} ${diagramShapeId}`
  const drawnBefore = drawn.toReversed().flatMap((shape) => {
    const old = known(shape) ?? (shape.diagramShapeId && before.find((one) => standsAt(one, shape)))
    return old ? [{ shape, old }] : []
  })
  const alike = new Map(
    drawnBefore.flatMap(({ shape, old }) => [lookOf(shape), nameOf(shape)].map((key) => [key, old] as const)),
  )
  // In another place, a text has that place's colour, unless people gave it one.
  const usual = new Map(drawnBefore.map(({ shape, old }) => [old, lettersOf(shape)]))
  const written = new WrittenLines(
    before.flatMap((shape) => (shape.type === 'text' ? withoutColour(shape.paragraphs, usual.get(shape)) : [])),
  )
  const latestOf = new Map<string, PptxElement>()
  const inOldLook = (shape: PptxElement) => {
    const sister = latestOf.get(kindOf(shape))
    const old =
      known(shape) ??
      alike.get(nameOf(shape)) ??
      alike.get(lookOf(shape)) ??
      (sister && (!isPainted(shape) || isOtherStyle(sister, shape)) ? sister : undefined)
    if (!old) return shape.type === 'text' ? withWritten(shape, [written]) : shape
    const painted = isPainted(shape) ? { ...without(shape, LOOK), ...only(old, LOOK), ...themedLook(old) } : shape
    if (painted.type !== 'text' || old.type !== 'text') return painted as PptxElement
    const letters: PptxRunStyle = old.paragraphs[0]?.runs[0] ?? {}
    const { color, themeRefs } = letters.color ? letters : (old.defaultRunStyle ?? {})
    const { bold = false, italic, fontFamily } = letters
    const refs = {
      ...(themeRefs?.color && { color: themeRefs.color }),
      ...(fontFamily && letters.themeRefs?.fontFamily && { fontFamily: letters.themeRefs.fontFamily }),
    }
    const look = {
      ...(color && { color }),
      ...(fontFamily && { fontFamily }),
      ...(Object.keys(refs).length && { themeRefs: refs }),
      bold,
      ...(italic && { italic }),
    }
    // Other shapes may say the same.
    const ownFirst = [new WrittenLines(old.paragraphs), written]
    const paragraphs = painted.paragraphs.map((paragraph) => asWritten(paragraph, ownFirst, look))
    return { ...painted, paragraphs } as PptxElement
  }
  return shapes.map((shape) => {
    const next = inOldLook(shape)
    latestOf.set(kindOf(shape), next)
    return next
  })
}

const isPainted = (shape: PptxElement) => 'fill' in shape || 'fillGradient' in shape
/** What shapes of one kind share as they are laid out here, whatever colour each has. */
function kindOf(shape: PptxElement): string {
  const [line] = shape.type === 'text' ? shape.paragraphs : []
  const { shapeType } = shape as { readonly shapeType?: string }
  return JSON.stringify([shape.type, shapeType, isPainted(shape), line?.align, line?.indent !== undefined])
}
/** Whether a shape is shaded or raised as only another program does it: colours alone may differ from point to point. */
const isOtherStyle = (shape: PptxElement, drawn: PptxElement) =>
  ['fillGradient', 'shadow', 'threeD'].some((field) => field in shape !== field in drawn)

/** The paragraphs without that colour of their letters. */
const withoutColour = (paragraphs: readonly PptxParagraph[], color: string | undefined): readonly PptxParagraph[] =>
  paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => {
      if (!color || run.color?.toLowerCase() !== color.toLowerCase()) return run
      const { color: _, themeRefs: { color: __, ...themeRefs } = {}, ...rest } = run
      return { ...rest, ...(Object.keys(themeRefs).length && { themeRefs }) }
    }),
  }))

/**
 * The shapes in the colours of another theme, as far as nobody gave them others: `before` is the diagram as it is drawn in
 * the old theme, `drawn` as in the new one.
 */
export function inNewColours(
  shapes: readonly PptxElement[],
  before: readonly PptxElement[],
  drawn: readonly PptxElement[],
): readonly PptxElement[] {
  if (shapes.length !== before.length || shapes.length !== drawn.length) return shapes
  return shapes.map((shape, index) => {
    const [own, old, next] = [shape, before[index]!, drawn[index]!].map((one) => only(one, LOOK))
    const changed = LOOK.filter((field) => !isEqual(old![field], next![field]) && isEqual(own![field], old![field]))
    const painted = changed.length ? ({ ...shape, ...only(next!, changed) } as PptxElement) : shape
    const [from, to] = [before[index]!, drawn[index]!].map(lettersOf)
    return painted.type === 'text' && from && to && from !== to ? withLetters(painted, from, to) : painted
  })
}

const lettersOf = (shape: PptxElement) =>
  shape.type === 'text' ? (shape.paragraphs[0]?.runs[0]?.color ?? shape.defaultRunStyle?.color) : undefined

/** The text with letters of one colour in another one. Those that name a colour of the theme follow it by themselves. */
function withLetters(shape: PptxTextElement, from: string, to: string): PptxTextElement {
  const painted = <Style extends PptxRunStyle>(style: Style): Style =>
    style.color === from && !style.themeRefs?.color ? { ...style, color: to } : style
  const { defaultRunStyle, paragraphs } = shape
  return {
    ...shape,
    ...(defaultRunStyle && { defaultRunStyle: painted(defaultRunStyle) }),
    paragraphs: paragraphs.map((paragraph) => ({
      ...paragraph,
      runs: paragraph.runs.map(painted),
      ...(paragraph.endRunStyle && { endRunStyle: painted(paragraph.endRunStyle) }),
    })),
  }
}

const groundOf = (shape: PptxElement) =>
  shape.type === 'text' || shape.type === 'shape' ? groundOfFill(shape) : undefined

/** Texts of diagrams may stand in a part of their shape only, beside another one that lies on it. */
function isOver(shape: PptxElement, under: PptxElement): boolean {
  const { left = 0, top = 0, right = 0, bottom = 0 } = (shape.type === 'text' && shape.padding) || {}
  const [x, y] = [shape.x + (left + shape.width - right) / 2, shape.y + (top + shape.height - bottom) / 2]
  return under.x <= x && under.y <= y && under.x + under.width >= x && under.y + under.height >= y
}

/** The colour under a shape's letters; nothing on pictures. Letters on no shape stand on the page. */
export function groundUnder(shapes: readonly PptxElement[], index: number, page: string): string | undefined {
  const isGround = (one: PptxElement, at: number) =>
    (groundOf(one) !== undefined || one.type === 'image') && isOver(shapes[index]!, one) && at <= index
  const under = shapes.findLast(isGround)
  return under ? groundOf(under) : page
}

const pageOf = (theme: PptxTheme) => `#${themeColorDigits(theme, 'bg1')}`

/**
 * The shapes with letters that can be read on them: dark and light change places in the colours of some themes for letters,
 * not for shapes. `old` are the same shapes in the theme before.
 */
export function withLegibleTexts(
  shapes: readonly PptxElement[],
  theme: PptxTheme,
  old: readonly PptxElement[],
  themeBefore: PptxTheme,
): readonly PptxElement[] {
  return shapes.map((shape, index) => {
    if (shape.type !== 'text') return shape
    const ground = groundUnder(shapes, index, pageOf(theme))
    if (ground === undefined) return shape
    const before = groundUnder(old, index, pageOf(themeBefore))
    const { defaultRunStyle, paragraphs } = shape
    return {
      ...shape,
      ...(defaultRunStyle && { defaultRunStyle: legibleStyle(defaultRunStyle, ground, theme, before) }),
      paragraphs: legibleParagraphs(paragraphs, ground, theme, before),
    }
  })
}

const only = (value: object, keys: readonly string[]): Readonly<Record<string, unknown>> =>
  Object.fromEntries(Object.entries(value).filter(([key]) => keys.includes(key)))
const without = <Value extends object>(value: Value, keys: readonly string[]): Value =>
  Object.fromEntries(Object.entries(value).filter(([key]) => !keys.includes(key))) as Value
