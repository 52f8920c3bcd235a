/*
 * Turns what people do with shapes, text boxes, charts and diagrams into document commands, and
 * keeps the little state that the document itself doesn't hold: which text is open, which diagram
 * node was chosen, and whether the pane or the chart dialog shows. Selected objects are computed
 * from the current snapshot, so they follow each change. Commands go through `run`, which reports
 * failures, and new drawings are then looked up in the new snapshot and selected. Typing takes two
 * steps: a method sets `editedShape`, and `finishShapeText` later clears it and writes the text.
 */
import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef, ref, type Ref, shallowRef, type ShallowRef } from 'vue'
import { describedKind, type DrawingmlChartModel, sampleChart } from '@/graphics/charts'
import { type ChartTableData, chartTableOf } from '@/graphics/charts/view'
import {
  completeSmartArtAppearance,
  type DrawingmlSmartArt,
  drawingmlSmartArtOutline,
  newSmartArtItems,
  nodesOfShape,
  type SmartArtOperation,
  unwrittenNode,
} from '@/graphics/smartart'
import { type DrawingElement, isEmptyFrame, selectionBounds, translateElements } from '@/graphics/shapes'
import {
  controlsOfLines,
  type DocxCommand,
  type DrawingNode,
  findInlineNode,
  findParagraph,
  type FieldStop,
  inlineLength,
  isFormOnly,
  isFormSign,
  isFormText,
  type ShapeNode,
  walkInlineNodes,
  type WordPosition,
  type WordDrawingElement,
} from '@/word/model'
import { drawingAsShown, marginsOfNewShape, textColumnWidth } from '@/word/layout'
import { pressedText, type PressedText } from '@/word/canvas'
import { blocksWithoutFill, textBoxChanges } from '@/word/regions'
import { canvasElements, followDrag, wordClasses } from '@/word/render'
import type { WordTransaction } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { type DrawingElementEditing, useDrawingElementEditing } from './element-editing'
import { type ShapeLetters, useShapeLetters } from './shape-letters'
import { placeOfNewShape } from './wraps'
import { smartArtCommand } from './smart-art-command'

/** A shape whose text is typed, with its place on the screen. */
export interface EditedShape {
  /**
   * The inline node in its paragraph. Commands take it as `drawingId`, or as `shapeId` where there
   * is no `elementId`.
   */
  readonly nodeId: string
  /** Absent for a shape that is no drawing of its own. */
  readonly elementId?: string
  /**
   * The text as it was when it was opened. `finishShapeText` compares against it and writes
   * nothing if both are equal.
   */
  readonly text: string
  /** Where its text was pressed. */
  readonly pressed?: PressedText
}

/**
 * An absent property stays as it is in the document. An inline shape takes only the fill and the
 * stroke.
 */
type Paint = Pick<WordDrawingElement, 'fill' | 'stroke' | 'strokeWidth' | 'textAlignment'>

/** Shapes, text boxes, charts and diagrams among the text. */
export interface DocxDrawings extends DrawingElementEditing, ShapeLetters {
  /** Nothing where several objects are selected. */
  readonly selectedDrawing: ComputedRef<DrawingNode | ShapeNode | undefined>
  /**
   * In the order of the selected ids. Selected pictures are left out, as `drawingOf` doesn't
   * answer them.
   */
  readonly selectedDrawings: ComputedRef<readonly (DrawingNode | ShapeNode)[]>
  /** What the selected drawing shows when it is a chart. */
  readonly selectedChart: ComputedRef<ChartTableData | undefined>
  /**
   * Undefined while no text is open. It has to be replaced whole, because a shallow ref doesn't
   * notice changes inside its value.
   */
  readonly editedShape: ShallowRef<EditedShape | undefined>
  /** The texts of the selected diagram stand in a pane beside it. */
  readonly smartArtPaneOpen: Ref<boolean>
  /** How often somebody began to type on a diagram: each time the pane takes the keyboard. */
  readonly smartArtTypings: Ref<number>
  /** The selected diagram, as people edit it. */
  readonly selectedSmartArt: ComputedRef<DrawingmlSmartArt | undefined>
  /** The chosen shape of the selected diagram, and the node that it shows. */
  readonly selectedSmartArtShape: ComputedRef<WordDrawingElement | undefined>
  /**
   * Undefined as soon as another object is selected or the node has left the diagram, even if the
   * press is still remembered.
   */
  readonly selectedSmartArtNodeId: ComputedRef<string | undefined>
  chooseSmartArtNode(nodeId: string): void
  /** For the chosen shape, else for the first one of a new diagram that nobody has written in. False without any. */
  openSmartArtText(): boolean
  /** Takes the shape of a diagram that was pressed. */
  chooseSmartArtShape(event: MouseEvent): void
  readonly chartDialogOpen: Ref<boolean>
  insertShape(shapeType: string): void
  insertChart(kind: string): void
  insertSmartArt(layout: string, name: string): void
  /**
   * All operations go to the document in one call. Those for which `smartArtCommand` gives nothing
   * are dropped.
   */
  changeSelectedSmartArt(...operations: readonly SmartArtOperation[]): void
  /** Its shapes as a drawing, or its texts as paragraphs, in its place. */
  convertSelectedSmartArt(target: 'shapes' | 'text'): void
  /** A single shape is selected that can hold text. */
  readonly canTypeIntoShape: ComputedRef<boolean>
  /** Opens the text of the selected shape, or of the one under the pointer. */
  editShapeText(event?: MouseEvent): void
  /** As `editShapeText`, where letters of a text box were pressed. */
  pressShapeText(event: MouseEvent): void
  /** Dragging from letters of a text box that stands in a line marks them, as it does in the line. */
  dragShapeText(press: PointerEvent): void
  editDrawingElementText(elementId: string, pressed?: PressedText): void
  /** Selects a field of a form, also in a text box. */
  goToField(field: FieldStop): void
  /**
   * Undefined closes the text without writing it, whereas an empty string is written like other
   * text.
   */
  finishShapeText(text: string | undefined): void
  paintSelectedShapes(paint: Paint): void
  formatSelectedDrawing(format: Pick<DrawingNode, 'altText'>): void
  changeSelectedChart(chart: ChartTableData): void
  /** Pictures as well. */
  deleteSelectedObjects(): void
}

const FILL = '#D9EAF7'
const OUTLINE = '#156082'

/** A new chart compares these, unless its kind needs other numbers. */
const NEW_SERIES = [
  { name: 'docx.insert.chartActual', values: [12, 18, 15, 24], color: '156082' },
  { name: 'docx.insert.chartPlan', values: [10, 16, 20, 22], color: '4EA72E' },
] as const

/**
 * Derived from the command, so that the drawings built here keep to what the command accepts.
 */
type NewDrawing = Extract<DocxCommand, { readonly type: 'drawing.insert' }>['drawing']

/** A new drawing is as wide as its column at most. A single shape fills it. */
function inColumn(drawing: NewDrawing, columnWidth: number): NewDrawing {
  // A drawing without a width counts as 0 wide and so passes through unchanged.
  const { widthPx = 0, heightPx = 0, elements } = drawing
  if (widthPx <= columnWidth) return drawing
  // The height is capped and not scaled: in a column of 300 px, a chart of 620 by 360 becomes 300
  // by 300, and a text box of 200 by 72 in one of 150 px becomes 150 by 72.
  const [width, height] = [columnWidth, Math.min(heightPx, columnWidth)]
  const shapes = elements && { elements: elements.map((element) => ({ ...element, width, height })) }
  return { ...drawing, widthPx: width, heightPx: height, ...shapes }
}

/** What a pointer beside a text means in it: above it its beginning, below it its end. */
function nearestIn({ left, right, top, bottom }: DOMRect, { clientX, clientY }: MouseEvent) {
  // With a box from 100 to 300 across and 50 to 90 down, a pointer at (180, 120) is below it: x
  // becomes 300, and the limits then make the place (299, 89), one pixel inside the corner.
  const x = clientY < top ? left : clientY > bottom ? right : clientX
  const place = {
    clientX: Math.min(Math.max(x, left + 1), right - 1),
    clientY: Math.min(Math.max(clientY, top + 1), bottom - 1),
  }
  // Stands in for a mouse event in `pressedText`. The target is looked up at the moved place,
  // since that of the real event can lie outside the box.
  return { ...place, target: document.elementFromPoint(place.clientX, place.clientY), detail: 1 }
}

/** Where a text only goes on, it isn't typed. */
const canHoldText = ({ kind, textChain }: WordDrawingElement) =>
  (kind === 'shape' || kind === 'text') && !textChain?.part

/**
 * Element editing and shape letters get the same selection and the same `run` as the methods here,
 * so all of them act on the same drawings and report failures alike.
 */
export function useDocxDrawings(
  editor: Pick<
    DocxEditorController,
    | 'tr'
    | 'snapshot'
    | 'editorRoot'
    | 'activeSection'
    | 'isTextProtected'
    | 'readonlySurface'
    | 'applyChange'
    | 'applyChanges'
    | 'selectObject'
    | 'focusDocument'
    | 'revealInlineObject'
    | 'reportFailure'
    | 'pictureUrl'
  >,
): DocxDrawings {
  const { tr } = editor
  const editedShape = shallowRef<EditedShape>()
  const smartArtPaneOpen = ref(false)
  const smartArtTypings = ref(0)
  const chartDialogOpen = ref(false)
  // Searches the current snapshot on each call, so an id kept from before a change gives the node
  // as it is now, or undefined if it is gone.
  const drawingOf = (id: string) => {
    const node = findInlineNode(editor.snapshot.value.document, id)?.node
    return node?.type === 'inlineDrawing' || node?.type === 'inlineShape' ? node : undefined
  }
  /** Of protected texts, only those are opened in which a form has fields. */
  function takesText(node: DrawingNode | ShapeNode): boolean {
    // With protected text, an inline shape is refused, and a drawing is accepted only in a
    // form-only document and only if at least one of its elements has a field in its text.
    if (!editor.isTextProtected.value) return true
    if (!isFormOnly(editor.snapshot.value.document) || node.type !== 'inlineDrawing') return false
    const { contentControls } = editor.snapshot.value.document
    return node.elements.some(({ textBlocks = [] }) => {
      let hasFields = controlsOfLines([], textBlocks, contentControls).length > 0
      // `||=` keeps an earlier find, so a later node without a field can't reset it.
      walkInlineNodes(textBlocks, (one) => void (hasFields ||= isFormText(one) || isFormSign(one)))
      return hasFields
    })
  }
  // Empty for a text selection and for none, which makes the methods built on it do nothing there.
  const selectedIds = () => {
    const { selection } = editor.snapshot.value
    return selection?.kind === 'object' ? (selection.objectIds ?? []) : []
  }
  const selectedDrawings = computed(() => selectedIds().flatMap((id) => drawingOf(id) ?? []))
  // Counts the selected ids and not the drawings found: a picture and a shape selected together
  // give undefined, although `selectedDrawings` has one entry.
  const selectedDrawing = computed(() => (selectedIds().length === 1 ? selectedDrawings.value[0] : undefined))

  // An empty list isn't sent at all. Callers get undefined both for that and for a reported
  // failure, so they must allow for it.
  function run(commands: readonly DocxCommand[]) {
    try {
      return commands.length ? editor.applyChanges(commands) : undefined
    } catch (error) {
      editor.reportFailure(error)
      return undefined
    }
  }
  function selectNew(written: WordTransaction | undefined) {
    // Has to run after the change, because `drawingOf` reads the snapshot. Affected ids that
    // aren't drawings or shapes, such as those of paragraphs, are skipped.
    const node = written?.affectedNodeIds.map(drawingOf).find((one) => one !== undefined)
    const place = node && findInlineNode(editor.snapshot.value.document, node.id)
    if (place) {
      editor.selectObject(node.id, place.paragraph.id)
      // Nobody waits for the reveal, so the caller can open the text of the new node at once.
      void editor.revealInlineObject(node.id, place.paragraph.id)
    }
    return node
  }
  /** Answers the new drawing, which is selected. */
  function insert(drawing: NewDrawing) {
    const { selection } = editor.snapshot.value
    // Without a selection there is no place to insert at, and callers get undefined, as they do
    // after a failure.
    if (!selection || editor.readonlySurface.value) return undefined
    const fitted = inColumn(drawing, textColumnWidth(editor.activeSection.value))
    return selectNew(run([{ type: 'drawing.insert', at: selection.anchor, drawing: fitted }]))
  }

  const selectedChart = computed((): ChartTableData | undefined => {
    const node = selectedDrawing.value
    const object = node?.type === 'inlineDrawing' ? node.advancedObject : undefined
    if (object?.kind !== 'chart' || !object.data) return undefined
    const data = object.data as DrawingmlChartModel
    // The name of the described kind is preferred, and the kind in the data is the fallback where
    // no description is found.
    return chartTableOf(describedKind(data)?.name ?? data.kind, data.title, data.series, data.drawing?.axes)
  })

  function elementUnder(node: DrawingNode, event: MouseEvent | undefined): WordDrawingElement | undefined {
    const shapes = node.elements.filter(canHoldText)
    // Stays undefined without an event, as when the text is opened for the selected shape. The
    // first element that can hold text is then taken.
    const box = event && event.target instanceof Element ? frameOf(event.target) : undefined
    // A single one fills the drawing, also where it has grown with its text.
    if (!box || !event || node.elements.length === 1) return shapes[0]
    // Turns screen pixels into those of the drawing: if 600 px are shown 900 px wide, the scale is
    // 1.5, and a press 300 px from the left edge is at x = 200. Without a width the scale is 1.
    const scale = box.width / (node.widthPx || box.width)
    const [x, y] = [(event.clientX - box.left) / scale, (event.clientY - box.top) / scale]
    // Edges count as inside, so two shapes that touch are both found on their common edge.
    const pressed = shapes.filter(
      (shape) => x >= shape.x && x <= shape.x + shape.width && y >= shape.y && y <= shape.y + shape.height,
    )
    // An empty frame can lie over a shape that people mean to press, so its id is noted here in
    // order to pass it over below.
    const frames = new Set(
      canvasElements({ ...node, elements: pressed }, () => undefined)
        .filter(isEmptyFrame)
        .map(({ id }) => id),
    )
    // The last match wins, but an empty frame is taken only if nothing else was hit. Undefined
    // means that the press met no shape that can hold text.
    return pressed.findLast(({ id }) => !frames.has(id)) ?? pressed.at(-1)
  }

  /** The text box whose letters are under the pointer. Of several shapes, the drawing is taken first. */
  function textUnder({ target, ctrlKey, metaKey, shiftKey, clientX: x, clientY: y }: MouseEvent) {
    // A press with one of these keys held isn't taken as a press on letters.
    if (ctrlKey || metaKey || shiftKey || !(target instanceof Element)) return undefined
    // The text box itself is measured and not the frame around it, so a press on the frame beside
    // the text gives nothing.
    const box = target.closest(FRAME)?.querySelector(`.${wordClasses.textBox}`)?.getBoundingClientRect()
    const isOnText = box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom
    const id = isOnText ? frameId(target) : undefined
    const node = id === undefined ? undefined : drawingOf(id)
    // Inline shapes, charts, diagrams and drawings of several elements are all ruled out here.
    const isBox = node?.type === 'inlineDrawing' && !node.advancedObject && node.elements.length === 1
    return box && isBox && takesText(node) ? { node, box } : undefined
  }

  /** By its place in the drawing: shapes are drawn anew with every change. */
  const pressedShape = shallowRef<{ readonly drawingId: string; readonly nodeId: string }>()
  /** Drawings that were made here don't name their nodes, but say their texts, in the same order where several are alike. */
  const nodeIdOf = (node: DrawingNode, element: WordDrawingElement) => {
    // A drawing without diagram data leaves `said` and `own` empty, so the answer is undefined.
    const { data } = (node.advancedObject ?? {}) as Partial<DrawingmlSmartArt>
    // A bullet at the start of a line doesn't count: "• Plan" and "Plan" say the same.
    const wordsOf = ({ text = '' }: { readonly text?: string }) => text.replaceAll(/^• /gm, '').trim()
    // Two empty texts don't match, or else a shape without words would be taken for some empty
    // node.
    const says = (one: { readonly text?: string }) => !!wordsOf(one) && wordsOf(one) === wordsOf(element)
    const said = data?.nodes?.filter((one) => one.id && says(one)) ?? []
    // If two nodes and two shapes all say "Text", the second shape has index 1 and gets the second
    // node.
    const index = node.elements.filter((one) => canHoldText(one) && says(one)).indexOf(element)
    // Nodes tied to the shape by its id come before those that only say the same. Among the tied
    // ones, a node with the same words is preferred to the first. If `index` points at no node,
    // the first one with these words is used.
    const own = data ? nodesOfShape(data, element.diagramShapeId) : []
    // Diagrams that were laid out here have a shape for each line, all with the name of the one around them.
    return (own.find(says) ?? own[0] ?? said[index] ?? said[0])?.id
  }
  const selectedSmartArtShape = computed(() => {
    const node = selectedDrawing.value
    const { value: pressed } = pressedShape
    // The press is remembered together with its drawing, so it has no effect while another one is
    // selected.
    if (node?.type !== 'inlineDrawing' || !pressed || pressed.drawingId !== node.id) return undefined
    // The last match is taken, as in `chooseSmartArtShape`, so that a node with several shapes
    // gives the one lying further back in the list.
    return node.elements.findLast((element) => canHoldText(element) && nodeIdOf(node, element) === pressed.nodeId)
  })

  const elements = useDrawingElementEditing({
    selectedDrawing,
    // A source on the element itself wins. Only without one is the picture looked up by its asset
    // or relationship.
    pictureSource: ({ src, assetId, relationshipId, partPath }) =>
      src ||
      editor.pictureUrl.value({ ...(assetId && { assetId }), ...(relationshipId && { relationshipId }) }, partPath),
    asShown: (node) => drawingAsShown(editor.snapshot.value.document, node),
    run,
  })

  const letters = useShapeLetters({
    // A function and not a value, so that each call reads the newest snapshot.
    document: () => editor.snapshot.value.document,
    selectedDrawings,
    ...elements,
    run,
  })

  // Members reach one another through this name. That works for the computed values too, because
  // they are evaluated only when read, after the object is complete.
  const drawings: DocxDrawings = {
    ...elements,
    ...letters,
    selectedDrawing,
    selectedDrawings,
    selectedChart,
    selectedSmartArt: computed(() => {
      const node = selectedDrawing.value
      const object = node?.type === 'inlineDrawing' ? node.advancedObject : undefined
      // A diagram that lacks its data, layout or appearance counts as none, so there are no nodes
      // to choose or type in.
      if (object?.kind !== 'smartArt' || !object.data || !object.layout || !object.appearance) return undefined
      const smartArt = object as unknown as DrawingmlSmartArt
      const colors = Object.entries(editor.snapshot.value.document.themeColors ?? {})
      // The slots are put in lower case for the lookup, so "Accent1" is passed on as "accent1".
      const schemeColors = Object.fromEntries(colors.map(([slot, color]) => [slot.toLowerCase(), color]))
      // A copy with a completed appearance. The object in the document isn't touched.
      return { ...smartArt, appearance: completeSmartArtAppearance(smartArt.appearance, { schemeColors }) }
    }),
    selectedSmartArtShape,
    // It may stand in the shape of another node, as points below a title do.
    selectedSmartArtNodeId: computed(() => {
      const { drawingId, nodeId } = pressedShape.value ?? {}
      // With neither a press nor a selected drawing, both ids are undefined and equal, but then
      // there is no diagram with nodes either, and the answer stays undefined.
      const isThere =
        drawingId === selectedDrawing.value?.id &&
        drawings.selectedSmartArt.value?.data.nodes?.some(({ id }) => id === nodeId)
      return isThere ? nodeId : undefined
    }),
    chooseSmartArtNode(nodeId) {
      const drawingId = selectedDrawing.value?.id
      if (drawingId !== undefined) pressedShape.value = { drawingId, nodeId }
    },
    openSmartArtText() {
      // A node chosen earlier has priority. The search for an unwritten one uses the same
      // `docx.smartArt.newNode` text that `insertSmartArt` fills in, so the two have to stay
      // alike.
      const { value: smartArt } = drawings.selectedSmartArt
      const nodeId =
        drawings.selectedSmartArtNodeId.value ?? (smartArt && unwrittenNode(smartArt.data, tr('docx.smartArt.newNode')))
      if (nodeId === undefined) return false
      drawings.chooseSmartArtNode(nodeId)
      smartArtPaneOpen.value = true
      // A counter and not a flag, because it has to change again when the pane is open already.
      smartArtTypings.value++
      return true
    },
    chooseSmartArtShape(event) {
      const id = event.target instanceof Element ? frameId(event.target) : undefined
      const node = id === undefined ? undefined : drawingOf(id)
      // Goes by the drawing under the pointer and not by the selection. A press outside a diagram
      // keeps the earlier choice.
      if (node?.type !== 'inlineDrawing' || node.advancedObject?.kind !== 'smartArt') return
      // `frameId` has just found a frame around this same target, so there is one to measure.
      const box = frameOf(event.target as Element)!
      const scale = box.width / (node.widthPx || box.width)
      const [x, y] = [(event.clientX - box.left) / scale, (event.clientY - box.top) / scale]
      // Shapes that stand for no node are passed over, so the press reaches one that does beneath
      // them.
      const shape = node.elements.findLast(
        (one) =>
          canHoldText(one) &&
          nodeIdOf(node, one) !== undefined &&
          x >= one.x &&
          x <= one.x + one.width &&
          y >= one.y &&
          y <= one.y + one.height,
      )
      const nodeId = shape && nodeIdOf(node, shape)
      // Pressing a diagram beside its shapes takes the choice away.
      pressedShape.value = nodeId === undefined ? undefined : { drawingId: node.id, nodeId }
    },
    canTypeIntoShape: computed(() => {
      const node = selectedDrawing.value
      // While a drawing is opened for its elements, their texts are reached through
      // `editDrawingElementText` instead.
      if (node?.type !== 'inlineDrawing' || node.advancedObject || elements.openDrawing.value) return false
      // The count is checked first, which is what makes reading element 0 sound.
      return node.elements.length === 1 && canHoldText(node.elements[0]!) && takesText(node)
    }),
    editedShape,
    smartArtPaneOpen,
    smartArtTypings,
    chartDialogOpen,
    insertShape(shapeType) {
      const isTextBox = shapeType === 'textBox'
      // The element and the calculation of its margins share this box, so they agree on shape and
      // size.
      const box = {
        shapeType: isTextBox ? 'rectangle' : shapeType,
        width: isTextBox ? 200 : 140,
        height: isTextBox ? 72 : 80,
      }
      const element: WordDrawingElement = {
        id: '',
        kind: 'shape',
        // It fills its drawing: other programs lose the text of a shape that has room around it.
        x: 0,
        y: 0,
        ...box,
        fill: isTextBox ? '#FFFFFF' : FILL,
        stroke: isTextBox ? '#000000' : OUTLINE,
        strokeWidth: isTextBox ? 0.75 : 1.5,
        text: '',
        textMargins: marginsOfNewShape(box),
        textAlignment: isTextBox ? 'left' : 'center',
        verticalAlignment: isTextBox ? 'top' : 'middle',
      }
      const name = tr(`docx.drawing.shape.${shapeType as TextIn<'docx.drawing.shape'>}`)
      // The drawing gets exactly the size of its only element. `inColumn` later narrows both
      // together.
      const size = { widthPx: element.width, heightPx: element.height }
      const at = editor.snapshot.value.selection?.anchor
      const node = insert({ name, ...size, ...(at && placeOfNewShape(editor, at, size)), elements: [element] })
      if (isTextBox && node?.type === 'inlineDrawing') {
        // The ids come from the inserted node, because the element built above has none of its own
        // yet. Where nothing was inserted, no text is opened.
        editedShape.value = { nodeId: node.id, elementId: node.elements[0]!.id, text: '' }
      }
    },
    insertChart(kind) {
      const words = {
        category: (number: number) => `Q${number}`,
        series: (number: number) => tr('docx.chart.newSeries', { number }),
      }
      const numbers = NEW_SERIES.map(({ values }) => values)
      const { categories, series } = sampleChart(kind, words, numbers)
      // The prepared names and colors apply only if the sample has two series as well. Kinds with
      // another number keep what the sample gave them.
      const known = series.length === NEW_SERIES.length ? NEW_SERIES : []
      // A series with x values uses those as its categories, and the others share the common ones.
      insert({
        name: tr('docx.insert.chart'),
        altText: tr('docx.insert.chartAltText'),
        widthPx: 620,
        heightPx: 360,
        chart: {
          kind,
          title: tr('docx.insert.chartDefaultTitle'),
          series: series.map(({ xValues, ...one }, index) => ({
            ...one,
            ...(known[index] && { name: tr(known[index].name), color: known[index].color }),
            categories: xValues ?? categories,
          })),
          legend: { visible: true, position: 'right' },
        },
      })
    },
    insertSmartArt(layout, name) {
      const items = newSmartArtItems(layout, tr('docx.smartArt.newNode'))
      insert({
        name: tr('docx.insert.smartArt'),
        altText: name,
        widthPx: 620,
        heightPx: 320,
        smartArt: { layout, items },
      })
    },
    changeSelectedSmartArt(...operations) {
      const id = selectedDrawing.value?.id
      if (id === undefined) return
      // A function, because it is read twice: before `run` for the known ids, and after it for the
      // new node.
      const nodesNow = () => drawings.selectedSmartArt.value?.data.nodes ?? []
      const known = new Set(nodesNow().map((node) => node.id))
      run(operations.flatMap((operation) => smartArtCommand(id, operation) ?? []))
      // A new shape is the one that people go on with, and whose text they type.
      const added = nodesNow().find((node) => node.id !== undefined && !known.has(node.id))
      // If `run` failed, the nodes are the same as before and the choice stays. New ids that came
      // without a "node.add" don't move it either.
      if (!added?.id || !operations.some(({ type }) => type === 'node.add')) return
      drawings.chooseSmartArtNode(added.id)
      smartArtPaneOpen.value = true
    },
    convertSelectedSmartArt(target) {
      const node = selectedDrawing.value
      const place = node && findInlineNode(editor.snapshot.value.document, node.id)
      // Taken before the diagram is deleted, while the selection still belongs to it.
      const at = editor.snapshot.value.selection?.anchor
      if (node?.type !== 'inlineDrawing' || !place || !at) return
      // Sent in one list with what takes its place, so a single `applyChanges` call does both.
      const gone: DocxCommand = { type: 'drawing.delete', drawingId: node.id }
      if (target === 'text') {
        const outline = drawingmlSmartArtOutline((node.advancedObject as unknown as DrawingmlSmartArt).data)
        // Each level adds 18 pt: level 2 is indented by 36 pt, and level 0 or a negative one by
        // nothing.
        const paragraphs = outline.map(({ text, level }) => ({
          runs: [{ text }],
          format: { leftIndentPt: 18 * Math.max(0, level) },
        }))
        return void run([gone, { type: 'text.insertRich', at, paragraphs }])
      }
      // The underscored names only keep fields out of `kept`. Without `advancedObject` the result
      // is a plain drawing and no longer a diagram.
      const { id: _, type: __, advancedObject: ___, effectExtentPx: ____, elements: shapes, ...kept } = node
      // The lock is dropped, so shapes that were locked in the diagram aren't locked in the
      // drawing.
      const copies = shapes.map(({ id: _id, locked: _locked, ...shape }) => ({ id: '', ...shape }))
      // They fill the drawing: some programs stretch a group to its frame.
      const bounds = selectionBounds(copies as readonly DrawingElement[])
      // A diagram without shapes has no bounds and becomes a drawing of 1 by 1 px.
      const { x = 0, y = 0, width: widthPx = 1, height: heightPx = 1 } = bounds ?? {}
      // Shapes that reach from x = 40 to 340 are moved by -40, so they start at 0 in a drawing 300
      // px wide.
      const elements = translateElements(copies as readonly DrawingElement[], -x, -y) as typeof copies
      const drawing = { ...kept, widthPx, heightPx, container: 'group' as const, elements }
      // Doesn't go through `insert`: for a drawing wider than the column, `inColumn` would give
      // each of the shapes the full size of the drawing.
      selectNew(run([gone, { type: 'drawing.insert', at, drawing }]))
    },
    editShapeText(event) {
      // For a press on an element only the frame around it counts. One outside all frames doesn't
      // fall back to the selected drawing.
      const id = event && event.target instanceof Element ? frameId(event.target) : selectedDrawing.value?.id
      const node = id === undefined ? undefined : drawingOf(id)
      if (!node || editor.readonlySurface.value || !takesText(node)) return
      if (node.type === 'inlineShape') editedShape.value = { nodeId: node.id, text: node.text ?? '' }
      else if (node.advancedObject?.kind === 'chart') chartDialogOpen.value = true
      else if (node.advancedObject) smartArtPaneOpen.value = true
      else {
        const element = elementUnder(node, event)
        // Of several shapes, one without words is taken first.
        const isOneOfMany = event && element && node.elements.length > 1 && !elements.openDrawing.value
        // The first press on one of several shapes opens the drawing with that shape chosen. Its
        // text is opened in the same step only if it has words.
        if (isOneOfMany) elements.openDrawingElements([element.id])
        if (element && (!isOneOfMany || element.text?.trim())) {
          // Tells where in the letters the press was. It is left out if there was no event or no
          // letters were met.
          const pressed = event && pressedText(event)
          const { id: elementId, text = '' } = element
          editedShape.value = { nodeId: node.id, elementId, text, ...(pressed && { pressed }) }
        }
      }
    },
    pressShapeText(event) {
      // Events of other types are ignored, even on letters.
      if (event.type === 'click' && textUnder(event)) drawings.editShapeText(event)
    },
    dragShapeText(press) {
      // Touch, pen and the other mouse buttons keep their usual behavior.
      const isMouse = press.pointerType === 'mouse' && press.button === 0
      if (!isMouse || press.defaultPrevented || editor.readonlySurface.value) return
      const found = textUnder(press)
      // Both must be found before anything is prevented, so a drag that starts beside the letters
      // is left alone.
      const from = found && pressedText(press)
      if (!from) return
      // The browser would mark what stands around the box.
      press.preventDefault()
      const target = press.target as Element
      // Scrolling is held back because the box was measured before: if the page moved, its place
      // would no longer be right.
      target.closest<HTMLElement>('[contenteditable="true"]')?.focus({ preventScroll: true })
      // Runs for each move and once more at the end. The first run selects the drawing and opens
      // its text, and the later ones only move the end of the mark.
      const mark = (event: PointerEvent) => {
        if (editedShape.value?.nodeId !== found.node.id) {
          const place = findInlineNode(editor.snapshot.value.document, found.node.id)
          if (!place) return
          editor.selectObject(found.node.id, place.paragraph.id)
          // Opened with the first press and not with the current event, since the pointer may have
          // left the box by now.
          drawings.editShapeText(press)
        }
        const to = pressedText(nearestIn(found.box, event))
        // `from` stays where the drag began and only `to` moves. If no letter is found for a
        // place, the last mark stays.
        if (to && editedShape.value) editedShape.value = { ...editedShape.value, pressed: { ...from, to } }
      }
      followDrag(press, { move: (_x, _y, event) => mark(event), commit: mark })
    },
    editDrawingElementText(elementId, pressed) {
      const node = elements.openDrawing.value
      const element = node?.elements.find(({ id }) => id === elementId)
      // Nothing happens if no drawing is opened, or if the opened one doesn't contain this
      // element.
      if (!node || !element || !canHoldText(element) || editor.readonlySurface.value) return
      editedShape.value = { nodeId: node.id, elementId, text: element.text ?? '', ...(pressed && { pressed }) }
    },
    goToField({ box, anchor, focus }) {
      // A field outside of text boxes is selected as ordinary text.
      if (!box) return void run([{ type: 'selection.set', selection: { kind: 'text', anchor, focus } }])
      const node = drawingOf(box.drawingId)
      const element = node?.type === 'inlineDrawing' && node.elements.find(({ id }) => id === box.elementId)
      if (!element) return
      const pressedAt = ({ blockId, offset }: WordPosition) => {
        const paragraph = findParagraph({ blocks: element.textBlocks ?? [] }, blockId)
        // Places are counted from the end of the paragraph: offset 3 in a length of 10 gives 7.
        return { blockId, fromEnd: inlineLength(paragraph?.children ?? []) - offset, clicks: 1 }
      }
      // The same form that `dragShapeText` makes, with a start and a `to`, so the whole field is
      // marked.
      const pressed = { ...pressedAt(box.field.anchor), to: pressedAt(box.field.focus) }
      editor.selectObject(box.drawingId, anchor.blockId)
      editedShape.value = { nodeId: box.drawingId, elementId: box.elementId, text: element.text ?? '', pressed }
      void editor.revealInlineObject(box.drawingId, anchor.blockId)
    },
    finishShapeText(text) {
      const shape = editedShape.value
      // Cleared before anything is written, so the text closes even if the change fails, and a
      // second call finds nothing to write.
      editedShape.value = undefined
      if (!shape || text === undefined || text === shape.text) return
      const { nodeId, elementId } = shape
      run([
        elementId === undefined
          ? { type: 'shape.format', shapeId: nodeId, format: { text } }
          : { type: 'drawing.element.update', drawingId: nodeId, elementId, changes: { text } },
      ])
    },
    paintSelectedShapes(paint) {
      const { value: chosen } = elements.selectedDrawingElements
      const { fill, stroke } = paint
      run(
        selectedDrawings.value.flatMap((node): DocxCommand[] => {
          if (node.type === 'inlineShape') {
            // Only given values are put in, so a change of the stroke doesn't send an undefined
            // fill.
            const format = { ...(fill !== undefined && { fill }), ...(stroke !== undefined && { stroke }) }
            return [{ type: 'shape.format', shapeId: node.id, format }]
          }
          // Charts and diagrams aren't painted. Below, a paint with a fill goes only to elements
          // that can hold text, and the others don't get its stroke either. One without a fill
          // goes to whatever isn't an image.
          if (node.advancedObject) return []
          return (chosen.length ? chosen : node.elements)
            .filter((element) => element.kind !== 'image' && (fill === undefined || canHoldText(element)))
            .map((element) => {
              const { document } = editor.snapshot.value
              // Only taking the fill away can change the text as well. With other paints `words`
              // is undefined and the text blocks are left alone.
              const words = fill === 'none' ? blocksWithoutFill(element, document.styles) : undefined
              const changes = { ...paint, ...(words && textBoxChanges(document, element, words)) }
              return { type: 'drawing.element.update', drawingId: node.id, elementId: element.id, changes }
            })
        }),
      )
    },
    formatSelectedDrawing(format) {
      const node = selectedDrawing.value
      // An inline shape is passed over, as this command is for drawings only.
      if (node?.type === 'inlineDrawing') run([{ type: 'drawing.format', drawingId: node.id, format }])
    },
    changeSelectedChart({ kind, title, categories, series }) {
      const node = selectedDrawing.value
      const before = selectedChart.value
      if (node?.type !== 'inlineDrawing' || !before) return
      // Compared as JSON, so a changed order of categories or series counts as new data too.
      const hasNewData = JSON.stringify([categories, series]) !== JSON.stringify([before.categories, before.series])
      // Holds only what differs from the chart shown: a new title alone doesn't send the series
      // again. New series each get the common categories of the table.
      const patch = {
        ...(kind !== before.kind && { kind }),
        ...(title !== before.title && { title }),
        ...(hasNewData && {
          series: series.map((one) => ({ ...one, categories })),
        }),
      }
      // An unchanged chart makes no command.
      if (Object.keys(patch).length === 0) return
      run([{ type: 'drawing.chart.update', drawingId: node.id, patch, allowCachedSeriesOnly: true }])
    },
    deleteSelectedObjects() {
      const { document } = editor.snapshot.value
      run(
        selectedIds().flatMap((id): DocxCommand[] => {
          // Starts from the selected ids and not from `selectedDrawings`, which has no pictures.
          // Each type of node needs its own command, and an id that is no longer found gives none.
          const type = findInlineNode(document, id)?.node.type
          if (type === 'inlinePicture') return [{ type: 'picture.delete', pictureId: id }]
          if (type === 'inlineShape') return [{ type: 'shape.delete', shapeId: id }]
          return type === 'inlineDrawing' ? [{ type: 'drawing.delete', drawingId: id }] : []
        }),
      )
      // Also reached when the deletion failed, since `run` catches the error.
      editor.focusDocument()
    },
  }
  return drawings
}

/**
 * Used only inside functions that run after the module has loaded, so it may stand below them.
 * `closest` starts at the target itself and goes outward to the nearest frame that carries a node
 * id.
 */
const FRAME = ':is(.qrn-kit-docx-word-inline--drawing, .qrn-kit-docx-word-inline--shape)[data-word-node-id]'
const frameId = (target: Element) => target.closest(FRAME)?.getAttribute('data-word-node-id') ?? undefined
/**
 * Measured from the viewport, as `clientX` and `clientY` are, so the two can be subtracted
 * directly.
 */
const frameOf = (target: Element) => target.closest(FRAME)?.getBoundingClientRect()
