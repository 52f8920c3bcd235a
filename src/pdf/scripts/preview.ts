/*
 * Runs a document's opening scripts and writes their outcome into a copy of the file. The
 * renderer's document supplies bytes, scripts and fields, the executor returns updates, and
 * pdf-lib applies them to the copy. Viewports link the two sides: places are turned to the shown
 * page on the way to the scripts and back to the file's own points afterwards. A bad update
 * throws, so that the caller gets a whole preview or none.
 */
import type { PDFDocument, PDFPage, PDFTextField, PDFWidgetAnnotation } from '@cantoo/pdf-lib'
import type { PageViewport, PDFDocumentProxy } from 'pdfjs-dist'
import type { FontResolver } from '@/text/fonts'
import { resolvePdfFonts } from '../editing/default-font'
import type { PdfScriptExecutor } from './executor'
import type { PdfScriptRequest, PdfScriptUpdate, ScriptBox } from './messages'

const mostUpdates = 20_000
/**
 * Any other key in an update with an id makes the preview fail rather than being passed over.
 */
const widgetChanges = new Set(['id', 'siblings', 'hidden', 'display', 'print', 'rect', 'readonly', 'value'])
const flags = { hidden: 2, print: 4, noView: 32 }

export interface ScriptedPreviewOptions {
  readonly events?: readonly 'Open'[]
  /** With which the document was opened. */
  readonly password?: string
  /** Finds fonts for text that plain PDF fonts lack. */
  readonly fontResolver?: FontResolver
}

/**
 * A copy of the document as it is after its opening scripts have run: with the values that they set, and fields shown,
 * hidden, moved and locked. Documents without such scripts come back as they are.
 */
export async function prepareScriptedPdfPreview(
  document: PDFDocumentProxy,
  execute: PdfScriptExecutor,
  { events = ['Open'], password, fontResolver }: ScriptedPreviewOptions = {},
): Promise<Uint8Array> {
  const [bytes, actions] = await Promise.all([document.getData(), document.getJSActions()])
  if (!actions?.size) return bytes.slice()
  const library = await import('@cantoo/pdf-lib')
  // Loading would otherwise write a new producer and modification date into the copy.
  const copy = await library.PDFDocument.load(bytes.slice(), {
    updateMetadata: false,
    ...(password !== undefined && { password }),
  })
  const pages = copy.getPages()
  // Pages count from 1 in the renderer and from 0 here. Unflipped and at scale 1, places stay in
  // points with y growing upwards; what remains to convert is the turning and the origin of the
  // page.
  const viewports = await Promise.all(
    pages.map(async (_page, index) => (await document.getPage(index + 1)).getViewport({ scale: 1, dontFlip: true })),
  )
  const objects = fieldObjects(await document.getFieldObjects(), viewports)
  const { info } = await document.getMetadata()
  const { error, updates } = await execute({
    objects,
    calculationOrder: await document.getCalculationOrderIds(),
    appInfo: { platform: 'PDF preview', language: 'en-US' },
    docInfo: {
      ...(structuredClone(info) as Readonly<Record<string, unknown>>),
      numPages: pages.length,
      actions,
      fieldObjects: objects,
      pageBoxes: pages.map((page, index) => boxesOf(page, viewports[index]!)),
    },
    events,
  })
  // Compared with undefined so that an empty message fails as well.
  if (error !== undefined) throw new Error(error)
  if (!Array.isArray(updates) || updates.length > mostUpdates) throw new Error('Invalid script updates')
  refuseCommands(updates)
  const applied = await applyUpdates(copy, updates, viewports, fontResolver)
  // The changed texts have been drawn already; by default the library would also draw fields that
  // lack an appearance, in its own font.
  return applied ? copy.save({ updateFieldAppearances: false }) : bytes.slice()
}

/** The renderer's fields, with their places on the pages as they are shown. */
function fieldObjects(
  found: ReadonlyMap<string, readonly object[]> | null,
  viewports: readonly PageViewport[],
): PdfScriptRequest['objects'] {
  if (!found) return null
  return Object.fromEntries(
    [...found].map(([name, fields]) => [
      name,
      (fields as readonly { readonly rect?: readonly number[]; readonly page?: number }[]).map((field) => {
        // A field without a page gets index -1, hence no viewport, and is passed on as it is.
        const viewport = viewports[field.page ?? -1]
        if (!viewport || !Array.isArray(field.rect)) return field
        const [left, bottom, right, top] = field.rect as [number, number, number, number]
        return { ...field, rect: boxOf(viewport, [left, bottom, right, top]) }
      }),
    ]),
  )
}

/** From two or more points of the page, one after the other. */
function boxOf(viewport: PageViewport, points: readonly number[]): ScriptBox {
  const places = points.flatMap((x, index) =>
    index % 2 === 0 ? [viewport.convertToViewportPoint(x, points[index + 1]!) as [number, number]] : [],
  )
  const [across, up] = [places.map(([x]) => x), places.map(([, y]) => y)]
  // Turning a page swaps corners, so the extremes are sought anew. Unturned, 10, 20, 110, 40
  // becomes 10, 40, 110, 20: top before bottom.
  return [Math.min(...across), Math.max(...up), Math.max(...across), Math.min(...up)]
}

function boxesOf(page: PDFPage, viewport: PageViewport) {
  const box = ({ x, y, width, height }: ReturnType<PDFPage['getMediaBox']>) =>
    boxOf(viewport, [x, y, x + width, y, x, y + height, x + width, y + height])
  return {
    Media: box(page.getMediaBox()),
    Crop: box(page.getCropBox()),
    Bleed: box(page.getBleedBox()),
    Trim: box(page.getTrimBox()),
    Art: box(page.getArtBox()),
  }
}

function refuseCommands(updates: readonly PdfScriptUpdate[]): void {
  // Other commands without an id pass here and are left out by `applyUpdates`.
  const refused = updates.filter(({ command }) => command === 'error' || command === 'close-request')
  if (!refused.length) return
  const reasons = refused.map(({ command, value }) => String(value ?? command)).join('; ')
  throw new Error(`PDF script preview could not complete: ${reasons}`)
}

/** Whether there was anything to change. */
async function applyUpdates(
  document: PDFDocument,
  updates: readonly PdfScriptUpdate[],
  viewports: readonly PageViewport[],
  fontResolver: FontResolver | undefined,
): Promise<boolean> {
  const { PDFTextField } = await import('@cantoo/pdf-lib')
  const form = document.getForm()
  const widgets = new Map(
    form.getFields().flatMap((field) =>
      field.acroField.getWidgets().flatMap((widget) => {
        const ref = document.context.getObjectRef(widget.dict)
        // Object 12 gives `12R`, and with generation 3 `12R3`; widgets without a reference of
        // their own get no id.
        const id = ref && `${ref.objectNumber}R${ref.generationNumber || ''}`
        return id ? [[id, { field, widget }] as const] : []
      }),
    ),
  )
  // A set, since several widgets or updates can belong to one field, which is drawn once.
  const written = new Set<PDFTextField>()
  const changes = updates.filter(({ id }) => id !== undefined)
  // Updates apply in order, so a later one wins. A throw midway leaves the copy half changed, but
  // the copy is then given up.
  for (const update of changes) {
    const unknown = Object.keys(update).find((key) => !widgetChanges.has(key))
    if (unknown) throw new Error(`Unsupported script field update: ${unknown}`)
    const { id, siblings, display } = update
    if (display !== undefined && ![0, 1, 2, 3].includes(display)) throw new Error('Invalid script display mode')
    for (const place of [id!, ...(siblings ?? [])]) {
      const found = widgets.get(place)
      if (!found) throw new Error('Script referenced unknown widget')
      const { field, widget } = found
      changeFlags(widget, update)
      if (update.rect !== undefined) moveWidget(document, widget, update.rect, viewports)
      // Locking belongs to the field, so it reaches widgets that the update doesn't name.
      if (update.readonly === true) field.enableReadOnly()
      else if (update.readonly === false) field.disableReadOnly()
      // The key counts, not its value: null clears the text, while a missing key leaves it.
      if (!('value' in update)) continue
      if (!(field instanceof PDFTextField)) throw new Error('Script value updates currently require a text field')
      field.setText(String(update.value ?? ''))
      written.add(field)
    }
  }
  if (written.size) await drawTexts(document, [...written], fontResolver)
  return changes.length > 0
}

/**
 * The order matters, as later settings override earlier ones and `print` has the last word. Hiding
 * clears the print flag; display 3 sets it together with `noView`, 36 in all.
 */
function changeFlags(widget: PDFWidgetAnnotation, { hidden, display, print }: PdfScriptUpdate): void {
  const set = (flag: number, isOn: boolean) => widget.setFlagTo(flag, isOn)
  if (hidden !== undefined) {
    set(flags.hidden, hidden)
    set(flags.noView, false)
    set(flags.print, !hidden)
  }
  if (display !== undefined) {
    set(flags.hidden, display === 1)
    set(flags.noView, display === 3)
    set(flags.print, display === 0 || display === 3)
  }
  if (print !== undefined) set(flags.print, print)
}

function moveWidget(
  document: PDFDocument,
  widget: PDFWidgetAnnotation,
  rect: readonly number[],
  viewports: readonly PageViewport[],
): void {
  if (!Array.isArray(rect) || rect.length !== 4 || !rect.every(Number.isFinite)) {
    throw new Error('Invalid script rectangle')
  }
  const ref = document.context.getObjectRef(widget.dict)
  // The page is found by its list of annotations; a missing list counts as -1, like a widget that
  // isn't in it.
  const page = document.getPages().findIndex(({ node }) => ref && (node.Annots()?.indexOf(ref) ?? -1) >= 0)
  if (page < 0) throw new Error('Missing widget page')
  const viewport = viewports[page]!
  // Back from the shown page to the file's points. The corners may come out in any order, hence
  // the smaller value and the absolute difference below: x of 30 and 10 gives 10 and a width of
  // 20.
  const [x1, y1] = viewport.convertToPdfPoint(rect[0]!, rect[1]!) as [number, number]
  const [x2, y2] = viewport.convertToPdfPoint(rect[2]!, rect[3]!) as [number, number]
  widget.setRectangle({
    x: Math.min(x1, x2),
    y: Math.min(y1, y2),
    width: Math.abs(x1 - x2),
    height: Math.abs(y1 - y2),
  })
}

/** Other fields keep their looks. */
async function drawTexts(
  document: PDFDocument,
  fields: readonly PDFTextField[],
  fontResolver: FontResolver | undefined,
): Promise<void> {
  // The texts are joined so that a font is looked for with the letters of all these fields in
  // view.
  const text = fields.map((field) => field.getText() ?? '').join('\n')
  const [bytes] = await resolvePdfFonts(text, fontResolver)
  // pdf-lib reads font files through fontkit, which is loaded just for a found font; Helvetica
  // needs none.
  if (bytes) document.registerFontkit(await import('fontkit'))
  const { StandardFonts } = await import('@cantoo/pdf-lib')
  const font = await document.embedFont(bytes ?? StandardFonts.Helvetica, { subset: !!bytes })
  for (const field of fields) field.updateAppearances(font)
}
