import { type ShallowRef, shallowRef } from 'vue'
import { commonLength } from '@/graphics/shapes'
import type { TextKey } from '@/ui/base'
import type {
  PathSegment,
  VsdxAction,
  VsdxElement,
  VsdxElementChanges,
  VsdxShape,
  VsdxTextFormat,
  VsdxTextMargins,
} from '../../model'
import {
  changesWithin,
  isBareGroup,
  isDivider,
  isList,
  isSwimlane,
  isTextBeside,
  parsePathData,
  type Point,
  presetOutline,
  VSDX_TEXT_MARGINS,
  withListMembers,
  withMembers,
} from '../../model'
import { connectionPointsOf, presetTextMargins } from '../../stencils'
import type { DiagramEditor } from '../editor-context'
import { changesOfWords, memberOf, wordedParts } from '../element-text'
import { boxForLetters, heightForText, isTextBox } from '../new-elements'
import { resizedNameActions } from '../stage/lane-names'
import { roomAround } from '../stage/lanes'
import { levelLineActions } from '../stage/level-lines'
import { growthActions } from '../stage/page-growth'
import { drawingCommands, type DrawingFacts, isWritable, selects } from './conditions'
import { nearestSide, SIDE_MIDDLES } from './glue'
import { nextLetters, selectedLetters, typedMember } from './letters'
import { perEditor } from './per-editor'

const LABEL_MARGINS = { left: 5, right: 5, top: 2, bottom: 2 }

export const marginsOf = (element: VsdxElement): Required<VsdxTextMargins> => ({
  ...(element.kind === 'connector' ? LABEL_MARGINS : VSDX_TEXT_MARGINS),
  ...(element.kind !== 'image' && element.textMargins),
})

export const normalizeStrokeWidth = (width: number): number => (Number.isFinite(width) ? Math.max(0, width) : 0)

/** The member of the element that is typed into, if it is one. */
function typedIn(editor: DiagramEditor, element: VsdxElement): VsdxElement | undefined {
  const { value: typed } = typedMember(editor)
  return typed?.elementId === element.id ? memberOf(element, typed.memberId)?.member : undefined
}

/**
 * Changes every selected element for which there are changes, as one step. Looks that are chosen while a member of a
 * group is typed into are for the member alone.
 */
export function formatSelection(
  editor: DiagramEditor,
  changesOf: (element: VsdxElement) => VsdxElementChanges | undefined,
  /** What else belongs to the step. */
  alongside: readonly VsdxAction[] = [],
): void {
  const { value: page } = editor.page
  if (!page || editor.isReadOnly.value) return
  const { id: pageId, width: pageWidth } = page
  const actions = editor.selection.elements.value.flatMap((element) => {
    const member = typedIn(editor, element)
    const own = member && changesOf(member)
    // Its place, size and name are those of the group.
    const isForMember = own !== undefined && Object.keys(own).every((name) => LOOKS.has(name))
    const asked = isForMember ? own : changesOf(element)
    if (!asked) return []
    const isForWords = !isForMember && Object.keys(asked).every((name) => WORD_LOOKS.has(name))
    const changes = (isForWords && changesOfWords(element, changesOf)) || asked
    const { strokeWidth } = changes
    const isGrown = 'textFormat' in changes && !isForMember && isTextBox(element) && !element.rotation
    const normalized = {
      ...changes,
      ...(strokeWidth !== undefined && { strokeWidth: normalizeStrokeWidth(strokeWidth) }),
      ...(isGrown && boxForLetters(element, { ...element, ...changes } as VsdxShape, pageWidth)),
    }
    const whole = changesWithin(element, isForMember ? member!.id : undefined, normalized)
    return [{ type: 'element.update', pageId, elementId: element.id, changes: whole } as const]
  })
  if (actions.length) editor.run([...actions, ...alongside])
}

/** The same changes for all; a field given as undefined is removed. */
export const patchSelection = (editor: DiagramEditor, changes: VsdxElementChanges): void =>
  formatSelection(editor, () => changes)

export const patchShapes = (editor: DiagramEditor, changes: VsdxElementChanges): void =>
  formatSelection(editor, ({ kind }) => (kind === 'shape' ? changes : undefined))

export const patchConnectors = (editor: DiagramEditor, changes: VsdxElementChanges): void =>
  formatSelection(editor, ({ kind }) => (kind === 'connector' ? changes : undefined))

/** Fields given as undefined fall back to what the text would have by itself. */
function withTextFormat(element: VsdxElement, changes: VsdxTextFormat): VsdxElementChanges | undefined {
  if (element.kind === 'image') return undefined
  const merged = { ...element.textFormat, ...changes }
  return { textFormat: Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== undefined)) }
}

/** The texts in a selected class stand on its paint and take the colour of its name, so that they can be read. */
export function rowColorActions({ page, selection }: DiagramEditor, color: string | undefined): VsdxAction[] {
  const { value: selected } = selection.elements
  const lists = selected.filter(isList)
  if (!page.value || !lists.length) return []
  const { id: pageId, elements } = page.value
  return withListMembers(elements, lists).flatMap((row): VsdxAction[] => {
    const isOnPaint = row.kind === 'shape' && row.text && (row.fill ?? 'none') === 'none' && !selected.includes(row)
    const changes = isOnPaint ? withTextFormat(row, { color }) : undefined
    return changes ? [{ type: 'element.update', pageId, elementId: row.id, changes }] : []
  })
}

/** For the selected letters, else whole texts. Fields given as undefined fall back to what the text would have by itself. */
export function patchTextFormat(editor: DiagramEditor, changes: VsdxTextFormat): void {
  const { value: letters } = selectedLetters(editor)
  if (letters) return letters.patch(changes)
  const rows = 'color' in changes ? rowColorActions(editor, changes.color) : []
  formatSelection(editor, (element) => withTextFormat(element, changes), rows)
}

/** The first selected text, whoever has it in a group; without one, what may get a text. */
export function selectedWords(editor: DiagramEditor): Exclude<VsdxElement, { kind: 'image' }> | undefined {
  const selected = editor.selection.elements.value.find((element) => element.kind !== 'image')
  const part = selected && (typedIn(editor, selected) ?? wordedParts(selected)[0])
  return part && part.kind !== 'image' ? part : selected
}

/** How the first selected text looks. */
export function selectedTextFormat(editor: DiagramEditor): VsdxTextFormat {
  const { value: letters } = selectedLetters(editor)
  if (letters) return letters.format
  const words = selectedWords(editor)
  return { ...words?.textRuns?.[0]?.format, ...words?.textFormat, ...nextLetters(editor).value?.format }
}

const hasUnderline = ({ underline }: VsdxTextFormat) => underline !== undefined && underline !== 'none'

export function toggleTextFormat(
  editor: DiagramEditor,
  name: 'bold' | 'italic' | 'underline' | 'strikethrough' | 'smallCaps',
): void {
  const format = selectedTextFormat(editor)
  const changes =
    name === 'underline'
      ? { underline: hasUnderline(format) ? undefined : ('single' as const) }
      : { [name]: format[name] ? undefined : true }
  const { value: next } = nextLetters(editor)
  if (next) next.choose(changes)
  else patchTextFormat(editor, changes)
}

export function patchTextBackground(editor: DiagramEditor, color: string): void {
  const isNone = /^(none|transparent)$/i.test(color)
  const changes = { textBackground: isNone ? 'none' : color, textBackgroundOpacity: isNone ? 0 : 1 }
  formatSelection(editor, ({ kind }) => (kind === 'image' ? undefined : changes))
}

export function patchTextMargin(editor: DiagramEditor, side: keyof VsdxTextMargins, pixels: number): void {
  const margin = Number.isFinite(pixels) ? Math.max(0, pixels) : 0
  formatSelection(editor, (element) =>
    element.kind === 'image' ? undefined : { textMargins: { ...marginsOf(element), [side]: margin } },
  )
}

const DECISION = 'flowChartDecision'
/** As high as the decisions that are offered, for their width. */
const DECISION_HEIGHT = 0.75

const TERMINATOR = 'flowChartTerminator'
/** As high as the starts and ends that are offered, for their width. */
const TERMINATOR_HEIGHT = 0.375

/**
 * Decisions have half the room for words that boxes have: a flat box gets higher as it becomes one. What was one gets as
 * high as the nearest step that is as wide, rather no start or end. These are as flat as the others, as far as their words
 * allow.
 */
function roomForWords(
  shape: VsdxShape,
  shapeType: string,
  elements: readonly VsdxElement[],
): VsdxElementChanges | undefined {
  const { x, y, width, height, text } = shape
  const isDecision = shape.shapeType === DECISION
  const heightened = (next: number) => ({ y: y - (next - height) / 2, height: next })
  const isLower = (next: number) => next < height && next * 2 >= height - 1
  const wayTo = (step: VsdxElement) => Math.hypot(step.x - x, step.y - y)
  const nearestStep = (isMeant: (type: string) => boolean) =>
    elements
      .filter((one) => one.kind === 'shape' && one.text && isMeant(one.shapeType) && one.id !== shape.id)
      .filter((one) => Math.abs(one.width - width) < 1 && !one.rotation)
      .toSorted((one, other) => wayTo(one) - wayTo(other))[0]
  if (shapeType === TERMINATOR && shape.shapeType !== TERMINATOR) {
    const isFat = height > width / 2
    const flat = nearestStep((type) => type === TERMINATOR)?.height ?? (isFat ? width * TERMINATOR_HEIGHT : height)
    const next = isLower(flat) ? heightForText({ ...shape, shapeType, height: flat }) : height
    if (next < height) return heightened(next)
  }
  if (!text || isDecision === (shapeType === DECISION)) return undefined
  if (!isDecision) {
    return height < width * DECISION_HEIGHT ? heightened(Math.min(width * DECISION_HEIGHT, 2 * height)) : undefined
  }
  const isFlat = (type: string) => type === TERMINATOR && shapeType !== TERMINATOR
  const step = nearestStep((type) => type !== DECISION && !isFlat(type)) ?? nearestStep((type) => type !== DECISION)
  const next = step && isLower(step.height) ? heightForText({ ...shape, shapeType, height: step.height }) : height
  return next < height ? heightened(next) : undefined
}

/** The margins of its new type, unless somebody has set others. */
function marginsAs(shape: VsdxShape, shapeType: string): VsdxElementChanges | undefined {
  const own = { ...VSDX_TEXT_MARGINS, ...presetTextMargins(shape.shapeType) }
  const now = { ...own, ...shape.textMargins }
  const sides = ['left', 'right', 'top', 'bottom'] as const
  const isOwn = sides.every((side) => Math.abs(now[side] - own[side]) < 1)
  return isOwn ? { textMargins: presetTextMargins(shapeType) } : undefined
}

/** Another outline of a bare group would not be seen. Lanes and phases, which are often selected with steps, are none. */
export const hasOutline = (element: VsdxElement): element is VsdxShape =>
  element.kind === 'shape' && !isBareGroup(element) && !isSwimlane(element) && !isDivider(element)

/**
 * Connection points of shapes that get another outline, and the lines that hold on to them. `outline` lies in a box of 100
 * by 100.
 */
export function onOutline(
  { page }: DiagramEditor,
  shapes: readonly VsdxElement[],
  outline: readonly PathSegment[],
): { readonly pointsOf: (shape: VsdxShape) => readonly Point[]; readonly lines: readonly VsdxAction[] } {
  const sides = connectionPointsOf(outline)
  const isMiddle = ({ x, y }: Point) => Math.abs(x - 0.5) < 0.001 || Math.abs(y - 0.5) < 0.001
  const placed = (point: Point) => (isMiddle(point) && sides[nearestSide(point)]) || point
  const numbers = new Set(shapes.map(({ sourceShapeId }) => sourceShapeId))
  const lines = (page.value?.elements ?? []).flatMap((line): VsdxAction[] => {
    if (line.kind !== 'connector') return []
    const { fromShapeId, toShapeId, fromConnectionPosition: from, toConnectionPosition: to } = line
    const changes = {
      ...(from && numbers.has(fromShapeId!) && { fromConnectionPosition: placed(from) }),
      ...(to && numbers.has(toShapeId!) && { toConnectionPosition: placed(to) }),
    }
    const isHeld = Object.keys(changes).length > 0
    return isHeld ? [{ type: 'element.update', pageId: page.value!.id, elementId: line.id, changes }] : []
  })
  const pointsOf = ({ connectionPoints }: VsdxShape) =>
    (connectionPoints?.length ? connectionPoints : SIDE_MIDDLES).map(placed)
  return { pointsOf, lines }
}

/** Drawn from its new type from now on, no more from a master's outline, on which lines hold on to it as well. */
export function changeShape(editor: DiagramEditor, shapeType: string, name: string): void {
  const outline = parsePathData(presetOutline({ shapeType, width: 100, height: 100 }))
  const { pointsOf, lines } = onOutline(editor, editor.selection.elements.value.filter(hasOutline), outline)
  const changesOf = (shape: VsdxElement): VsdxElementChanges | undefined =>
    hasOutline(shape)
      ? {
          ...marginsAs(shape, shapeType),
          ...roomForWords(shape, shapeType, editor.page.value?.elements ?? []),
          shapeType,
          name,
          connectionPoints: pointsOf(shape),
          cornerRadius: undefined,
          masterId: undefined,
          geometry: undefined,
          path: undefined,
          sourceStencilId: undefined,
          sourceMasterId: undefined,
          sourceMasterGuid: undefined,
        }
      : undefined
  formatSelection(editor, changesOf, lines)
}

/** One side of the selected elements; pictures keep their proportions while that is asked for. */
export function patchDimension(
  editor: DiagramEditor,
  side: 'width' | 'height',
  pixels: number,
  keepsRatio: boolean,
): void {
  if (!Number.isFinite(pixels)) return
  const length = Math.max(1, pixels)
  const { value: elements } = editor.selection.elements
  const { value: page } = editor.page
  const room = page && !editor.isReadOnly.value ? roomAround(page, elements) : undefined
  if (room) {
    const changes = { [side]: length }
    const resized = elements.map(({ id }): VsdxAction => ({
      type: 'element.update',
      pageId: page!.id,
      elementId: id,
      changes,
    }))
    const actions = [...resized, ...room.actions(elements.map((element) => ({ ...element, ...changes })))]
    const after = editor.session.value?.probe(actions).pages.find(({ id }) => id === page!.id)
    const moved = after?.elements.filter((element) => !page!.elements.includes(element)) ?? []
    const growth = editor.view.autoSizePage.value ? growthActions(page!, moved) : []
    return void editor.run([...actions, ...resizedNameActions(page!, moved), ...growth])
  }
  const changesOf = (element: VsdxElement) => {
    if (element.kind === 'connector') return undefined
    if (element.kind !== 'image' || !keepsRatio) return { [side]: length }
    const ratio = element.width / Math.max(1, element.height)
    return side === 'width' ? { width: length, height: length / ratio } : { width: length * ratio, height: length }
  }
  const resized = elements.map((element) => ({ ...element, ...changesOf(element) }) as VsdxElement)
  formatSelection(editor, changesOf, page && levelLineActions(page, resized))
}

interface CarriedFormat {
  readonly source: VsdxElement
  /** Elements of several pages may have the same id. */
  readonly pageId: number
}

/** The element whose format the next one that is clicked takes over. */
export const carriedFormat: (editor: DiagramEditor) => ShallowRef<CarriedFormat | undefined> = perEditor(() =>
  shallowRef<CarriedFormat>(),
)

export function toggleFormatPainter(editor: DiagramEditor): void {
  const carried = carriedFormat(editor)
  const [source] = editor.selection.elements.value
  const { value: page } = editor.page
  const isPicked = !carried.value && page && source && source.kind !== 'image'
  carried.value = isPicked ? { source: withSeenParts(asSeen(source), source), pageId: page.id } : undefined
}

/** A group has the look of the first words and the first line that its members show, where it shows none. */
function withSeenParts(element: VsdxElement, group: VsdxElement): VsdxElement {
  const [words] = wordedParts(group)
  const isLined = ({ kind, stroke = 'none', strokeOpacity }: VsdxElement) =>
    kind === 'shape' && stroke !== 'none' && strokeOpacity !== 0
  const line = isLined(element) ? undefined : withMembers([group]).find(isLined)
  return {
    ...element,
    ...(words && words !== group && partly(words, (name) => WORD_LOOKS.has(name))),
    ...(line && partly(line, (name) => (LINE_FORMATS as readonly string[]).includes(name))),
  } as VsdxElement
}

const partly = (record: object, isWanted: (name: string) => boolean): VsdxElementChanges =>
  Object.fromEntries(Object.entries(record).filter(([name]) => isWanted(name)))

const FILL_FORMATS = [
  'fill',
  'fillOpacity',
  'fillGradient',
  'fillPatternCode',
  'fillBackground',
  'fillBackgroundOpacity',
] as const
const SHAPE_FORMATS = [...FILL_FORMATS, 'shadow', 'textFormat', 'textAlignment', 'verticalAlignment'] as const
const TEXT_FORMATS = ['textMargins', 'textBackground', 'textBackgroundOpacity'] as const
const LINE_FORMATS = ['stroke', 'strokeWidth', 'strokeOpacity', 'dashPattern', 'linePatternCode'] as const
const PAINT_FORMATS = [...FILL_FORMATS, ...LINE_FORMATS]
const LOOKS: ReadonlySet<string> = new Set([...SHAPE_FORMATS, ...TEXT_FORMATS, ...LINE_FORMATS])
/** On a group without words of its own, they are for those of its members. */
const WORD_LOOKS: ReadonlySet<string> = new Set([
  'textFormat',
  'textRuns',
  'textAlignment',
  'verticalAlignment',
  'textBackground',
  'textBackgroundOpacity',
])
const CONNECTOR_FORMATS = ['connectorType', 'startArrow', 'endArrow', 'arrowSize', 'textFormat'] as const

/** What an element takes over from the other: between different kinds only the line. */
export function paintedFormat(source: VsdxElement, target: VsdxElement): VsdxElementChanges {
  const own =
    source.kind !== target.kind || source.kind === 'image'
      ? []
      : [...TEXT_FORMATS, ...(source.kind === 'shape' ? SHAPE_FORMATS : CONNECTOR_FORMATS)]
  const record = source as unknown as Readonly<Record<string, unknown>>
  const isPlaced = [source, target].some(hasPlacedWords)
  const names = [...LINE_FORMATS, ...own].filter((name) => !(isPlaced && name === 'textMargins'))
  return Object.fromEntries(names.map((name) => [name, record[name]]))
}

/** Margins also place names below people and devices, which has nothing to do with their look. */
function hasPlacedWords(element: VsdxElement): boolean {
  if (element.kind !== 'shape') return false
  const { left, right, top, bottom } = marginsOf(element)
  const isBeside = isTextBeside(element.width, left, right) || isTextBeside(element.height, top, bottom)
  return isBeside || Math.min(left, right, top, bottom) < 0
}

/** Applies the carried format, once. */
export function applyFormatPainter(editor: DiagramEditor, elementId: string): void {
  const carried = carriedFormat(editor)
  const { value: page } = editor.page
  const target = page?.elements.find(({ id }) => id === elementId)
  if (!carried.value || !page || !target || editor.isReadOnly.value) return
  const { source, pageId } = carried.value
  if (target.id === source.id && page.id === pageId) return
  carried.value = undefined
  const format = paintedFormat(source, target)
  const words = partly(format, (name) => WORD_LOOKS.has(name))
  const changes = { ...partly(format, (name) => !WORD_LOOKS.has(name)), ...changesOfWords(target, () => words) }
  editor.run([{ type: 'element.update', pageId: page.id, elementId, changes }])
}

/** A group that shows its members only looks as the first of them that is painted. */
export function asSeen<T extends VsdxElement>(element: T): T {
  if (element.kind !== 'shape' || !isBareGroup(element)) return element
  const isPainted = ({ fill = 'none', stroke = 'none' }: VsdxElement) => fill !== 'none' || stroke !== 'none'
  const member = element.children!.map(asSeen).find((child) => child.kind === 'shape' && isPainted(child))
  if (!member) return element
  const record = member as unknown as Readonly<Record<string, unknown>>
  const paint = Object.fromEntries(PAINT_FORMATS.map((name) => [name, record[name]]))
  return { ...element, ...paint, ...(member.strokeOpacity === 0 && { stroke: 'none' }) }
}

/** The first selected shape, else the first selected connector: what format controls show. */
export function formattedElement({ selection }: DiagramEditor): VsdxElement | undefined {
  const { value: elements } = selection.elements
  const element = elements.find(({ kind }) => kind === 'shape') ?? elements[0]
  return element && asSeen(element)
}

/** How wide or high the selected elements are, in pixels; nothing when they differ. */
export function selectedLength({ selection }: DiagramEditor, side: 'width' | 'height'): number | undefined {
  return commonLength(
    selection.elements.value.flatMap((element) => (element.kind === 'connector' ? [] : element[side])),
  )
}

export function firstShape({ selection }: DiagramEditor): VsdxShape | undefined {
  const shape = selection.elements.value.find((element): element is VsdxShape => element.kind === 'shape')
  return shape && asSeen(shape)
}

const toggled = (name: 'bold' | 'italic' | 'strikethrough' | 'smallCaps', text: TextKey) => ({
  text,
  isOn: (editor: DiagramEditor) => selectedTextFormat(editor)[name] === true,
  run: (editor: DiagramEditor) => toggleTextFormat(editor, name),
})
const raised = (position: 'superscript' | 'subscript'): DrawingFacts => {
  const isOn = (editor: DiagramEditor) => selectedTextFormat(editor).position === position
  return {
    text: `drawing.font.${position}`,
    icon: position,
    isOn,
    run: (editor) => patchTextFormat(editor, { position: isOn(editor) ? undefined : position }),
  }
}
const hasCapitals = (editor: DiagramEditor) => selectedTextFormat(editor).caps === 'all'

export const FONT_SIZES = [8, 9, 10, 11, 12, 14, 16, 18, 20, 24, 28, 32, 36, 48, 60, 72]
/** Each text from its own size. */
function stepFontSize(editor: DiagramEditor, direction: 1 | -1) {
  const next = ({ fontSizePt: size = 12 }: VsdxTextFormat) =>
    (direction > 0 ? FONT_SIZES.find((one) => one > size) : FONT_SIZES.findLast((one) => one < size)) ?? size
  const { value: letters } = selectedLetters(editor)
  if (letters) return letters.patch({ fontSizePt: next(letters.format) })
  formatSelection(editor, (element) => {
    if (element.kind === 'image') return undefined
    const { textFormat, textRuns } = element
    return { textFormat: { ...textFormat, fontSizePt: next({ ...textRuns?.[0]?.format, ...textFormat }) } }
  })
}

/** How texts look, whole ones or the letters that are selected in one. */
export const textCommands = drawingCommands(
  {
    'format.bold': { ...toggled('bold', 'font.bold'), icon: 'bold', keys: ['Ctrl+B'] },
    'format.italic': { ...toggled('italic', 'font.italic'), icon: 'italic', keys: ['Ctrl+I'] },
    'format.underline': {
      text: 'font.underline',
      icon: 'underline',
      keys: ['Ctrl+U'],
      isOn: (editor) => hasUnderline(selectedTextFormat(editor)),
      run: (editor) => toggleTextFormat(editor, 'underline'),
    },
    'format.strikethrough': { ...toggled('strikethrough', 'drawing.font.strikethrough'), icon: 'strikethrough' },
    'format.superscript': raised('superscript'),
    'format.subscript': raised('subscript'),
    'format.capitals': {
      text: 'drawing.font.capitals',
      icon: 'change-case',
      isOn: hasCapitals,
      run: (editor) => patchTextFormat(editor, { caps: hasCapitals(editor) ? undefined : 'all' }),
    },
    'format.smallCaps': toggled('smallCaps', 'drawing.font.smallCaps'),
    'format.larger': {
      text: 'drawing.font.increase',
      icon: 'font-size-increase',
      run: (editor) => stepFontSize(editor, 1),
    },
    'format.smaller': {
      text: 'drawing.font.decrease',
      icon: 'font-size-decrease',
      run: (editor) => stepFontSize(editor, -1),
    },
  },
  {
    can: [
      isWritable,
      ({ selection }) => selection.elements.value.some(({ kind }) => kind !== 'image') || 'drawing.cannot.noText',
    ],
    isUnlisted: true,
  },
)

export const formatCommands = drawingCommands({
  'format.painter': {
    text: 'drawing.command.formatPainter',
    hint: 'drawing.command.formatPainterHint',
    icon: 'format-painter',
    can: [
      isWritable,
      (editor) => carriedFormat(editor).value !== undefined || selects(1)(editor),
      (editor) =>
        carriedFormat(editor).value !== undefined ||
        formattedElement(editor)?.kind !== 'image' ||
        'drawing.cannot.picture',
    ],
    isOn: (editor) => carriedFormat(editor).value !== undefined,
    isUnlisted: true,
    run: toggleFormatPainter,
  },
})
