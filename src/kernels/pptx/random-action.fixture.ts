/*
 * Supplies repeatable randomness for tests that edit a deck at random. dice turns a seed into a
 * roll function, and randomAction uses it to choose a slide, its elements and one editor action
 * that suits them. Each roll advances the same hidden state, so the order and number of rolls
 * belong to the result: a new roll anywhere changes the actions that follow for a given seed.
 */
import {
  type EditorAction,
  isInheritedProjection,
  paragraphText,
  type PptxDocument,
  type PptxElement,
} from '@/presentation/model'

/** Numbers that look random and are the same in every run. */
export function dice(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    // Math.imul keeps the low 32 bits, which an ordinary product would lose once it passes 2 **
    // 53. The unsigned shift keeps the state from turning negative, so rolls stay at 0 or above.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    // Seed 1 gives the state 1103527590 first, about 0.257 of the range, so roll(100) answers 25.
    // With a bound of 0 the answer is 0.
    return Math.floor((state / 2 ** 32) * below)
  }
}

export function randomAction(deck: PptxDocument, roll: (below: number) => number): EditorAction {
  const { slides, layouts } = deck
  const slide = slides[roll(slides.length)]!
  const slideId = slide.id
  const own = slide.elements.filter((element) => !isInheritedProjection(element))
  // Without a fitting element this reads index 0 of an empty list, so the pick is undefined and
  // the choices that need it drop out.
  const pick = (fits: (element: PptxElement) => boolean) => own.filter(fits)[roll(own.filter(fits).length)]
  const text = pick(({ type }) => type === 'text')
  const table = pick(({ type }) => type === 'table')
  const elementIds = own.filter(() => roll(3) === 0).map(({ id }) => id)
  // Each element has a chance of one in three. If none is taken the first stands in, so this is
  // empty only for a slide without elements of its own.
  const some = elementIds.length > 0 ? elementIds : own.slice(0, 1).map(({ id }) => id)
  // All candidates are built, and their rolls spent, before one is chosen. Insertion places roll
  // up to the length plus one, so the end is included: a text of four characters gives offsets 0
  // to 4.
  const choices: (EditorAction | undefined)[] = [
    { type: 'addTextBox', slideId, text: `Box ${roll(100)}\nand more` },
    { type: 'addShape', slideId, shapeType: 'ellipse', x: roll(800), y: roll(400) },
    {
      type: 'addTable',
      slideId,
      values: [
        ['a', 'b'],
        ['c', 'd'],
      ],
    },
    { type: 'addLine', slideId, x1: roll(900), y1: roll(500), x2: roll(900), y2: roll(500) },
    { type: 'createSlide', layoutId: layouts![roll(layouts!.length)]!.id, index: roll(slides.length + 1) },
    { type: 'duplicateSlide', slideId },
    slides.length > 2 ? { type: 'deleteSlide', slideId } : undefined,
    { type: 'moveSlide', slideId, index: roll(slides.length) },
    { type: 'applySlideLayout', slideId, layout: layouts![roll(layouts!.length)]!.id },
    text && {
      type: 'rewriteSlideText',
      slideId,
      elementId: text.id,
      text: 'abcdefgh'.slice(roll(8)) + '\n'.repeat(roll(3)),
    },
    text?.type === 'text' && text.paragraphs.length > 0
      ? {
          type: 'insertText',
          slideId,
          elementId: text.id,
          paragraphIndex: 0,
          offset: roll(paragraphText(text.paragraphs[0]!).length + 1),
          text: 'x\ty',
        }
      : undefined,
    table && { type: 'insertTableRows', slideId, elementId: table.id, index: roll(3) },
    table && { type: 'deleteTableColumns', slideId, elementId: table.id, index: 0 },
    table && {
      type: 'mergeTableCells',
      slideId,
      elementId: table.id,
      range: { startRow: 0, startColumn: 0, endRow: 1, endColumn: 0 },
    },
    ...(some.length > 0
      ? ([
          { type: 'nudgeSelection', slideId, elementIds: some, dx: roll(9), dy: roll(9) },
          { type: 'rotateSelection', slideId, elementIds: some, delta: roll(360) },
          { type: 'arrangeElements', slideId, elementIds: some, mode: 'sendToBack' },
          { type: 'duplicateElements', slideId, elementIds: some },
          { type: 'deleteSelection', slideId, elementIds: some },
          { type: 'updateTextStyle', slideId, elementIds: some, bold: true, color: 'theme:accent2' },
          { type: 'addElementAnimation', slideId, elementIds: some, preset: 'fade' },
        ] satisfies EditorAction[])
      : []),
  ]
  // Choices that don't apply remain in the list as undefined, and drawing one of them falls back
  // to a plain text box.
  return choices[roll(choices.length)] ?? { type: 'addTextBox', slideId, text: 'Else' }
}
