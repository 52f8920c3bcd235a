/*
 * Brings the paragraphs and runs of a text body to a wanted state while keeping the elements that
 * already say the right thing. Both levels work alike: what is there is read, equal items at both
 * ends are kept, and only the middle is rewritten, in existing elements where possible. Within a
 * paragraph the level comes first, as it selects the inherited styles that paragraph properties,
 * runs and end properties are then compared with.
 */
import { isEqual } from '@/schema'
import { exportMathAstOmml, mathWrittenLine } from '@/text/equations'
import type { PptxParagraph, PptxRun, PptxRunStyle } from '@/presentation/model'
import { escapeXml10Text, officeNamespace } from '@/ooxml'
import type { TextCascade } from '../text/cascade'
import { levelOf, readParagraph, readRuns } from '../text/paragraphs'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { pairFromEnds } from './pairs'
import { writeParagraphStyle } from './paragraph-style'
import type { PartWriter } from './part-writer'
import { writeRunStyle } from './run-style'

/** Makes a text body hold these paragraphs; those that are there already stay as they are. */
export function writeParagraphs(
  body: EditableElement,
  wanted: readonly PptxParagraph[],
  cascade: TextCascade,
  part: PartWriter,
): void {
  const nodes = body.children.filter(({ name }) => name === 'a:p')
  const found = nodes.map((node) => readParagraph(node, cascade, part.scope))
  // Going from A, B, C to A, X, B, C keeps three paragraphs, and X is added with A as its model.
  const pairs = pairFromEnds(found, wanted, isSameParagraph)
  // The lengths matter too: when B is deleted from A, B, C, both wanted paragraphs pair as the
  // same, yet B still has to go.
  if (nodes.length === wanted.length && pairs.every(({ kind }) => kind === 'same')) return
  const paragraphs = pairs.map(({ old, kind }, index) => {
    const model = old === undefined ? undefined : nodes[old]
    if (kind === 'same') return model!
    // A changed paragraph is edited in place, while an added one starts from a copy, so that its
    // model stays in the body as it is.
    const node = model ? (kind === 'changed' ? model : model.copy()) : newElement('a:p')
    writeParagraph(node, wanted[index]!, cascade, part)
    if (wanted[index - 1]?.rtl && !wanted[index]!.rtl) sayLeftToRight(node)
    return node
  })
  const others = body.children.filter(({ name }) => name !== 'a:p')
  const isOrdered = paragraphs.length === nodes.length && paragraphs.every((node, index) => node === nodes[index])
  // Body properties and list styles must stand before the paragraphs, and a text body needs at
  // least one paragraph. Elements edited in place and still in order need no new list of children.
  if (!isOrdered) body.setChildren([...others, ...(paragraphs.length > 0 ? paragraphs : [newElement('a:p')])])
  // Runs are counted over the whole body, so a change in one paragraph can change what an equation
  // in an untouched one has to require.
  const isAlone = wanted.flatMap(({ runs }) => runs).length === 1
  for (const equation of paragraphs.flatMap((node) => node.all('mc:AlternateContent'))) {
    const choice = equation.child('mc:Choice')
    if (choice?.attributes['xmlns:m14']) choice.set('Requires', isAlone ? 'a14' : 'm14')
  }
}

/** Other programs give a paragraph without a direction that of the one above. */
function sayLeftToRight(paragraph: EditableElement): void {
  const properties = paragraph.child('a:pPr') ?? paragraph.insert(newElement('a:pPr'))
  if (properties.attributes.rtl === undefined) properties.set('rtl', '0')
}

/** Anchors are names that others gave, and no part of the text. */
const isSameParagraph = (one: PptxParagraph, other: PptxParagraph) =>
  isEqual({ ...one, anchors: undefined }, { ...other, anchors: undefined })

function writeParagraph(node: EditableElement, wanted: PptxParagraph, cascade: TextCascade, part: PartWriter): void {
  const level = wanted.level ?? 0
  let properties = node.child('a:pPr')
  if (levelOf(properties) !== level) {
    properties ??= node.insert(newElement('a:pPr'))
    properties.set('lvl', level === 0 ? undefined : String(level))
  }
  const base = cascade.level(level)
  // Properties are written to a loose element first and inserted only if something ended up in
  // them, which spares plain paragraphs an empty `a:pPr`.
  const holder = properties ?? newElement('a:pPr')
  writeParagraphStyle(holder, wanted, base.paragraph, part)
  if (!properties && (holder.children.length > 0 || Object.keys(holder.attributes).length > 0)) node.insert(holder)
  writeRuns(node, wanted.runs, base.run, part)
  writeEnd(node, wanted, base.run, part)
}

function writeEnd(
  node: EditableElement,
  { endRunStyle, runs }: PptxParagraph,
  base: PptxRunStyle,
  part: PartWriter,
): void {
  if (!endRunStyle) return
  const present = node.child('a:endParaRPr')
  // End properties are added only to a paragraph without runs; those that exist are brought up to
  // date either way.
  if (!present && runs.length > 0) return
  const end = present ?? newElement('a:endParaRPr')
  writeRunStyle(end, endRunStyle, base, part)
  if (!present && (end.children.length > 0 || Object.keys(end.attributes).length > 0)) {
    node.setChildren([...node.children, end])
  }
}

const isText = ({ text, math, fieldType }: PptxRun) => !math && !fieldType && text !== '\n'

/** Runs that one element can hold: text and tabs in one style. */
function grouped(runs: readonly PptxRun[]): PptxRun[] {
  const groups: PptxRun[] = []
  for (const run of runs) {
    const last = groups.at(-1)
    const isTabbed = last && (run.text === '\t' || last.text.endsWith('\t'))
    if (last && isTabbed && isText(last) && isText(run) && isEqual({ ...last, text: '' }, { ...run, text: '' })) {
      groups[groups.length - 1] = { ...last, text: last.text + run.text }
    } else groups.push(run)
  }
  return groups
}

/**
 * An element that reads as no runs matches anywhere in range, so at either end it is kept without
 * using up a wanted run.
 */
const isAt = (runs: readonly PptxRun[], part: readonly PptxRun[], from: number) =>
  from >= 0 && from + part.length <= runs.length && part.every((run, index) => isEqual(run, runs[from + index]))

function writeRuns(node: EditableElement, wanted: readonly PptxRun[], base: PptxRunStyle, part: PartWriter): void {
  const isContent = ({ name }: EditableElement) => name !== 'a:pPr' && name !== 'a:endParaRPr'
  const content = node.children.filter(isContent)
  const found = content.map((one) => readRuns(one, base, part.scope))
  let [start, from] = [0, 0]
  // One element can read as several runs, so elements and runs are counted apart. From "one",
  // "two", "three" to "one", "new", "three", only the middle element is left, and "new" is written
  // into it.
  while (start < content.length && isAt(wanted, found[start]!, from)) from += found[start++]!.length
  let [end, to] = [content.length, wanted.length]
  // The bounds keep the two ends from claiming the same element or run twice, as when "a", "a"
  // becomes a single "a".
  while (
    end > start &&
    to - found[end - 1]!.length >= from &&
    isAt(wanted, found[end - 1]!, to - found[end - 1]!.length)
  ) {
    to -= found[--end]!.length
  }
  if (start === end && from === to) return
  const left = content.slice(start, end)
  // Models for new runs are sought first among those being replaced, then backwards from the
  // change, then after it.
  const models = [...left, ...content.slice(0, start).toReversed(), ...content.slice(end)].filter(
    ({ name }) => name === 'a:r',
  )
  const written = grouped(wanted.slice(from, to)).map((run) => {
    const name = run.math ? 'mc:AlternateContent' : run.fieldType ? 'a:fld' : run.text === '\n' ? 'a:br' : 'a:r'
    // An equation is reused only when it is equal throughout, because `writeRun` changes its style
    // but not its content. Other runs take the first element of the same name.
    const index = left.findIndex((one) =>
      run.math ? isEqual(readRuns(one, base, part.scope), [run]) : one.name === name,
    )
    // Taking the element out of `left` keeps it from being used twice. What remains there at the
    // end is dropped from the paragraph.
    const [own] = index < 0 ? [] : left.splice(index, 1)
    return writeRun(own ?? newRun(name, run, models[0] ?? node.child('a:endParaRPr')), run, base, part)
  })
  const kept = [...content.slice(0, start), ...written, ...content.slice(end)]
  const [first, last] = [
    node.children.filter(({ name }) => name === 'a:pPr'),
    node.children.filter(({ name }) => name === 'a:endParaRPr'),
  ]
  const next = [...first, ...kept, ...last]
  if (next.length !== node.children.length || next.some((one, index) => one !== node.children[index]))
    node.setChildren(next)
}

/** A new element in the style of one beside it. */
function newRun(name: string, { math, text }: PptxRun, model: EditableElement | undefined): EditableElement {
  if (math) {
    const { tree, omml = tree ? exportMathAstOmml(tree) : '' } = math
    return newEquation(omml, tree ? mathWrittenLine(tree) : text)
  }
  // The end properties of a paragraph are a style themselves, whereas a run holds its style in a
  // child. The copy leaves the model untouched.
  const style = (model?.name === 'a:endParaRPr' ? model : model?.child('a:rPr'))?.copy()
  const properties = newElement('a:rPr', style?.attributes, style?.children)
  // These attributes record proofing and smart tag states of the model's own text, which say
  // nothing about the new text.
  for (const own of ['err', 'dirty', 'smtClean', 'smtId']) properties.set(own, undefined)
  return newElement(name, {}, [properties])
}

/**
 * Programs that know no equations in text show its letters. Some go by the prefix and know `a14`, but drop every equation
 * that isn't all of its text, so there the same namespace has another one.
 */
function newEquation(omml: string, text: string): EditableElement {
  return fragment(
    `<mc:AlternateContent><mc:Choice xmlns:m14="${officeNamespace('a14')}" Requires="a14"><a14:m>${omml}</a14:m></mc:Choice>` +
      `<mc:Fallback><a:r><a:rPr/><a:t>${escapeXml10Text(text)}</a:t></a:r></mc:Fallback></mc:AlternateContent>`,
  )
}

/** All letters of an equation, and of the text that stands in for it. */
const equationPieces = (element: EditableElement): EditableElement[] =>
  element.name === 'm:r' || element.name === 'a:r' ? [element] : element.children.flatMap(equationPieces)

function writeRun(element: EditableElement, run: PptxRun, base: PptxRunStyle, part: PartWriter): EditableElement {
  const { text, fieldType, fieldId, math, ...style } = run
  if (math) {
    const [now] = readRuns(element, base, part.scope)
    // Text and equation are taken from the wanted run on both sides, so that only the style is
    // compared.
    if (!isEqual({ ...now, text, math }, run)) {
      for (const piece of equationPieces(element)) {
        const properties = piece.child('a:rPr') ?? newElement('a:rPr')
        writeRunStyle(properties, style, base, part)
        // The order is fixed: math properties, then the text properties, then the content. The
        // pattern matches `m:rPr` and `a:rPr` alike, so the old ones aren't repeated.
        const [before, after] = [piece.all('m:rPr'), piece.children.filter(({ name }) => !/^.:rPr$/.test(name))]
        piece.setChildren([...before, properties, ...after])
      }
    }
    return element
  }
  const present = element.child('a:rPr')
  const properties = present ?? newElement('a:rPr')
  writeRunStyle(properties, style, base, part)
  if (!present && (properties.children.length > 0 || Object.keys(properties.attributes).length > 0)) {
    // Run properties have to be the first child, ahead of the text.
    element.setChildren([properties, ...element.children])
  }
  if (element.name === 'a:fld') {
    element.set('type', fieldType)
    // A field must have an id: the run's own goes first, then the one already on the element, then
    // a fixed one.
    element.set('id', fieldId ?? element.attributes.id ?? '{B6F15528-21DE-4FAA-801E-634DDDAF4B2B}')
  }
  // A line break has no text element; its name alone stands for the `\n`.
  if (element.name !== 'a:br') {
    const holder = element.child('a:t') ?? newElement('a:t')
    holder.setText(text)
    if (!element.child('a:t')) element.setChildren([...element.children, holder])
  }
  return element
}
