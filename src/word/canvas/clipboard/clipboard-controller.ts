/*
 * Puts the selection of a word canvas on the clipboard, takes it out for a cut, and turns
 * clipboard data into changes of the document. A paste goes through its possible sources from the
 * most specific to the plainest, and the first that fits ends it: an open equation, the adapters
 * of the host, fields that take words only, a copied fragment, a drawing, HTML with tables,
 * pictures, formatted paragraphs, plain text. The document itself is never altered here; changes
 * leave as commands or events. What a paste replaced is remembered together with the revision it
 * should lead to, so that it can be undone and done again in another form. Event data has to be
 * read before the first wait.
 */
import { computed, type ComputedRef, nextTick, shallowRef } from 'vue'
import {
  drawingOfImages,
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  officeTableToHtml,
  parseOfficeDrawingPayload,
  parseOfficeImagesPayload,
  parseOfficeTablePayload,
  readClipboardHtmlToken,
} from '@/graphics/payloads'
import { withoutTypedMarks } from '@/text/numerals'
import {
  type ClipboardContext,
  collectOfficeImages,
  createClipboardRegistry,
  dataTransferImages,
  hasVectorPictures,
  offerPictures,
  withDrawnPictures,
  withLostFormats,
  withPicturedCharts,
  withSeenPictures,
  wordsOfPage,
  writeClipboardContentToTransfer,
} from '@/ui/canvas'
import {
  behindText,
  besideFilledRow,
  type ClipboardFragment,
  createParagraph,
  type DocxCommand,
  type EquationNode,
  findInlineNode,
  findParagraph,
  findTopLevelBlock,
  holdsOnlyObjects,
  type InlineNode,
  isEmptyInlines,
  isFormOnly,
  isListItem,
  isTypedIn,
  placeOfBlocks,
  promptAt,
  objectsBeside,
  officeDrawingToFragment,
  type ParagraphBlock,
  paragraphsOf,
  selectedCellPoint,
  selectionCollapsePoint,
  tableDeleteCommand,
  takenOut,
  takeOutCommands,
  type TextRange,
  textRemoval,
  textReplacement,
  type TextRemoval,
  type WordDocument,
  type WordPosition,
  type WordSelection,
  mapInlineNodes,
  takesWordsOnly,
} from '@/word/model'
import { withRoomForTexts } from '@/word/layout'
import { withoutForbiddenCharacters } from '@/ooxml'
import { withHandsHeld } from '@/ui/base'
import { wordClasses, type WordRendering } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { type ChosenParagraph, createChosenParagraph } from '../selection/chosen-paragraph'
import { isCollapsed, isTextSelection } from '../selection/document-ranges'
import { areCellsLeft, fieldEmptyingCommands, selectionDeleteCommands } from '../selection/selection-edits'
import { firstCellText } from '../selection/table-range'
import { WORD_FRAGMENT_MIME } from './clipboard-payload'
import { keptOnPage, keptTogether, objectsOnPage, placesOfDrawings } from './drawing-places'
import { adoptFragment, keepCopied, ownFragment, readCopied, withPictureSizes } from './foreign-fragment'
import { importClipboardHtml } from './html-import'
import { importClipboardHtmlArticle, importClipboardHtmlTable } from './html-tables'
import { offGrid } from './line-grid'
import { matchingFragment, matchingParagraphs, withOwnEmphasis } from './matching-format'
import { readableFragment, readableParagraphs } from './readable-letters'
import { besideOriginals, newObjects } from './pasted-objects'
import { loadFontsOfTables, withFittingTables } from './pasted-tables'
import { objectRoomAt, withFittingObjects } from './text-room'
import { renderTextAsPicture, TEXT_PICTURE_DENSITY } from './text-picture'

/**
 * Only the presence of this type counts: if its data isn't empty, the paste takes on the formats
 * of the place. The content itself isn't looked at.
 */
export const MATCHING_PASTE_MIME = 'application/x-word-matching-paste'

export interface ClipboardControllerPorts
  extends Pick<CanvasPorts, 'props' | 'emit'>, Partial<Pick<CanvasPorts, 'host'>> {
  readonly chosenParagraph?: ChosenParagraph
  /** Whether somebody chose the whole document by this range. */
  readonly isAll?: (range: TextRange) => boolean
  /**
   * The commands of one call belong together and run in order, as later ones use positions that
   * earlier ones leave behind. The choice after a paste counts on one call raising the revision by
   * one and being taken back by one undo.
   */
  readonly write: (commands: readonly DocxCommand[]) => void
  readonly replaceSelection: (text: string) => void
  readonly pictureUrl: WordRendering['pictureUrl']
}

/**
 * `at` is a position for the time after `commands` have run, so the two have to be used together
 * and in that order.
 */
type Replaced = Pick<TextRemoval, 'commands' | 'at'>

/** What was pasted with its look, while it can still be turned into plain text. */
export interface PasteChoice {
  readonly plainText: string
  /** The same with the formats of the place; nothing where it can't take them. */
  readonly matching?: (document: WordDocument, at: WordPosition) => DocxCommand
  /** The document without it, whose formats count. */
  readonly before: WordDocument
  readonly range: TextRange
  /** What gave way to it. */
  readonly replaced: Replaced
  /** Of the document with the paste in it. */
  readonly revision: number
}

/**
 * "match" ends up as plain text where the paste has no matching form, and so does "picture" where
 * no picture could be made.
 */
export type PasteOption = 'source' | 'match' | 'picture' | 'text'

export interface ClipboardController {
  onCopy(event: ClipboardEvent): void
  onCut(event: ClipboardEvent): void
  onPaste(event: ClipboardEvent): Promise<void>
  /**
   * Undefined as soon as the document's revision isn't the one that the paste led to, so any
   * further change withdraws it.
   */
  readonly pasteChoice: ComputedRef<PasteChoice | undefined>
  /** Turns what was just pasted into something else; "source" leaves it. */
  changePaste(option: PasteOption): Promise<void>
}

/**
 * Line ends become single line feeds: "a\r\nb\rc" turns into "a\nb\nc". Null characters and the
 * sign that stands for an object in text are dropped.
 */
const plain = (text: string) => text.replace(/\r\n?/g, '\n').replace(/[\0\uFFFC]/g, '')

/** What is longer is a text. */
const LONGEST_FORMULA = 500

/** Drawings and dialogs inside the pages have a clipboard of their own. */
const isElsewhere = () => document.activeElement?.closest('[data-ui-drawing-canvas], input, textarea, select') !== null

/** The equation that a fragment consists of. */
function fragmentEquation({ blocks }: ClipboardFragment): EquationNode | undefined {
  // Blank text around the equation doesn't count, but a second equation, any word or a block that
  // isn't a paragraph makes the fragment more than an equation.
  const nodes = blocks.flatMap((block): readonly InlineNode[] => (block.type === 'paragraph' ? block.children : []))
  const [node, ...more] = nodes.filter((one) => one.type !== 'text' || one.text.trim() !== '')
  return node?.type === 'math' && more.length === 0 && blocks.every(({ type }) => type === 'paragraph')
    ? node
    : undefined
}

/** Cells of another program without text around them, which may go into those that are selected. */
const isOnlyTable = ({ blocks }: ClipboardFragment): boolean =>
  blocks.filter(({ type }) => type === 'table').length === 1 &&
  blocks.every((block) => block.type === 'table' || (block.type === 'paragraph' && block.children.length === 0))

/**
 * The state lives as long as the controller. `origin` is written into what is copied and compared
 * on pasting, so a fragment from another controller is treated as foreign even if it shows the
 * same document.
 */
export function createClipboardController(ports: ClipboardControllerPorts): ClipboardController {
  const { props, emit, write, chosenParagraph = createChosenParagraph() } = ports
  /** The document that this canvas shows, for pictures on the way to another one. */
  const origin = crypto.randomUUID()
  const choice = shallowRef<PasteChoice>()
  // Made anew for each operation, so that adapters which the host has exchanged meanwhile are
  // used.
  const registry = () => createClipboardRegistry(props.clipboardAdapters ?? [])
  // Stops cutting and pasting; copying doesn't ask for it.
  const isReadonly = () => props.mode === 'readonly' || props.bodyInputReadonly === true

  const contextOf = (operation: ClipboardContext['operation'], data: unknown): ClipboardContext => ({
    editorKind: 'docx',
    operation,
    selection: props.selection,
    editor: { dispatchCommands: write },
    data,
  })

  /** Gives what was copied. */
  function copy(event: ClipboardEvent, operation: 'copy' | 'cut'): ClipboardFragment | undefined {
    const { document, selection } = props
    if (event.defaultPrevented || isElsewhere() || !document || !selection || !event.clipboardData) return undefined
    // A caret alone has nothing to copy. Like the other early returns, this comes before
    // preventDefault and leaves the event to the browser.
    if (isTextSelection(selection) && isCollapsed(selection)) return undefined
    const copied = chosenParagraph.copied(document, selection)
    if (!copied?.blocks.length) return undefined
    // Texts are targets, too.
    const canvas = (event.target as Partial<Element> | null)?.closest?.(`.${wordClasses.canvas}`) ?? null
    const taken = operation === 'cut' ? takenOut(document, copied) : copied
    const fragment = selection.kind === 'object' ? keptTogether(canvas, taken) : taken
    const places = placesOfDrawings(canvas, fragment)
    const built = keepCopied(document, fragment, { origin, places }, ports.pictureUrl, props.copiedParts)
    event.preventDefault()
    const content = registry().copy(contextOf(operation, fragment), built.formats)
    // Without a fragment as the answer, a cut removes nothing, so content that couldn't be written
    // to the clipboard stays in the document.
    if (!writeClipboardContentToTransfer(event.clipboardData, content)) return undefined
    // Not waited for: the event's data has been written by now, and pictures that take longer are
    // offered afterwards.
    void offerPictures(content, built.objects)
    return fragment
  }

  /** What gives way to a paste, and where this goes. One with objects of its own takes the place of those there. */
  function giveWay(range: TextRange, at: WordPosition, pasted?: ClipboardFragment): Replaced {
    if (isCollapsed(range)) return { commands: [], at }
    // What isn't words comes to stand behind a field that takes only those, and leaves it as it is.
    if (takesWordsOnly(props.document!, range)) {
      // Within a paragraph the larger offset is the back end, whichever way the text was selected:
      // from 9 to 4, the paste goes to 9.
      return { commands: [], at: range.anchor.offset > range.focus.offset ? range.anchor : range.focus }
    }
    if (ports.isAll?.(range)) return { commands: [{ type: 'text.delete', range }], at }
    const hasObjects = pasted && paragraphsOf(pasted).some((paragraph) => objectsBeside(paragraph).length > 0)
    // Callers that pass no fragment, as those for HTML do, get the replacement that leaves objects
    // beside the text out of account.
    return (hasObjects ? textRemoval : textReplacement)(props.document!, range)
  }

  // True only for a caret at the very start of a paragraph that has content. In an empty paragraph
  // there is nothing that pasted text could run into.
  function isBeforeText(selection: WordSelection, at: WordPosition): boolean {
    const next = findParagraph(props.document!, at.blockId)
    return isCollapsed(selection) && at.offset === 0 && next !== undefined && !isEmptyInlines(next.children)
  }

  /** Whole paragraphs that go in before another one don't become its beginning. */
  function withLastEnd(fragment: ClipboardFragment, selection: WordSelection, at: WordPosition): ClipboardFragment {
    const isBefore = isBeforeText(selection, at)
    if (!fragment.isWhole || !isBefore || fragment.blocks.at(-1)?.type !== 'paragraph') return fragment
    // With "A" and "B" pasted before "C", the empty paragraph keeps "B" from running into "C".
    // insertFragment recognises it by having no children.
    return { ...fragment, blocks: [...fragment.blocks, createParagraph('pasted-end')] }
  }

  function insertFragment(
    copied: ClipboardFragment,
    selection: WordSelection,
    at: WordPosition,
    text = '',
    mediaAssets: readonly { readonly id: string }[] = [],
  ) {
    // Used for the paste and for its matching form alike, so that objects are fitted to the place
    // where the fragment really goes.
    const insert = (inserted: ClipboardFragment, place: WordPosition): DocxCommand => ({
      type: 'fragment.insert',
      at: place,
      fragment: offGrid(
        withFittingObjects(inserted, props.document!, place.blockId, props.isWithinText),
        props.document!,
        place.blockId,
      ),
      ...(mediaAssets.length > 0 && { mediaAssets }),
    })
    const ended = withLastEnd(copied, selection, at)
    const fragment = isCollapsed(selection) ? behindText(props.document!, ended, at) : ended
    const last = fragment.blocks.at(-1)
    // An empty last paragraph stands for a paragraph end that was copied along. The end of the
    // selected paragraph then gives way too, or an empty line would be left over.
    const hasEnd = fragment.blocks.length > 1 && last?.type === 'paragraph' && last.children.length === 0
    const whole = hasEnd ? chosenParagraph.withEnd(props.document!, selection) : selection
    // A paragraph with objects beside its text stays for them.
    const held = whole === selection ? undefined : findParagraph(props.document!, selection.anchor.blockId)
    // Removing the end of this paragraph would take away what its objects hang on. So the
    // selection stays as it is, and the closing empty paragraph of the fragment is left out in
    // return.
    const isHeld = held !== undefined && objectsBeside(held).length > 0
    const { anchor, focus } = isHeld ? selection : whole
    const range = isTextSelection(selection) ? { anchor, focus } : undefined
    const gone = range ? giveWay(range, at, fragment) : { commands: [], at }
    const given = isHeld
      ? { ...fragment, blocks: fragment.blocks.slice(0, -1) }
      : besideOriginals(
          props.document!,
          keptOnPage(ports.host?.(), fragment, gone.at),
          gone.at,
          objectsOnPage(ports.host?.(), gone.at),
        )
    // Objects alone have no text that they could become.
    if (text.trim() === '') choice.value = undefined
    else {
      // Has to come before the write: it keeps the present document as the one without the paste
      // and works out the coming revision from it.
      offerChoice(text, range ?? { anchor: at, focus: at }, gone, (document, place) =>
        insert(matchingFragment(given, document, place), place),
      )
    }
    // Also looked up before the write, as selectNew finds the new objects by comparing this
    // paragraph with its later state.
    const before = holdsOnlyObjects(given) ? findParagraph(props.document!, gone.at.blockId) : undefined
    write([...gone.commands, insert(given, gone.at)])
    if (before) void selectNew(before)
  }

  /** Objects that came beside the text are what one goes on with. */
  async function selectNew(before: ParagraphBlock) {
    // The changed document only arrives through the props after an update, so an immediate look
    // would still find the old paragraph.
    await nextTick()
    const after = props.document && findParagraph(props.document, before.id)
    const selection = after && newObjects(before, after)
    if (selection) write([{ type: 'selection.set', selection }])
  }

  // Applies only if exactly one object is selected, this is an equation, and the fragment is
  // nothing but an equation with a syntax tree. Otherwise it answers false without writing, and
  // the caller inserts the fragment as usual.
  function replaceEquation(fragment: ClipboardFragment): boolean {
    const { document, selection } = props
    const [mathId, ...more] = selection?.kind === 'object' ? (selection.objectIds ?? []) : []
    const pasted = fragmentEquation(fragment)
    const node = mathId !== undefined && !more.length && document && findInlineNode(document, mathId)?.node
    if (!pasted?.ast || !node || node.type !== 'math') return false
    // A missing `display` counts as false on both sides, so the second command is only sent where
    // the two really differ.
    const display = pasted.display === true
    write([
      { type: 'math.replace', mathId: node.id, input: { kind: 'ast', root: pasted.ast } },
      ...(display === (node.display === true) ? [] : [{ type: 'math.setDisplay', mathId: node.id, display } as const]),
    ])
    return true
  }

  function offerChoice(
    text: string,
    { anchor, focus }: TextRange,
    replaced: Replaced,
    matching?: PasteChoice['matching'],
  ) {
    // With the document at revision 7, the choice is made out for 8, the one that the following
    // write should lead to. A document without a revision counts as 0.
    choice.value = {
      plainText: text,
      ...(matching && { matching }),
      before: props.document!,
      range: { anchor, focus },
      replaced,
      revision: (props.document?.revision ?? 0) + 1,
    }
  }

  /** What isn't cells itself takes the place of the first selected cell's text, as typed letters do. */
  function overCells(document: WordDocument, selection: WordSelection): WordSelection {
    // If deleting would remove the table as a whole, the selection stays what it is and isn't
    // narrowed to a cell.
    const isPart = selection.kind === 'table' && tableDeleteCommand(document, selection)?.type !== 'table.delete'
    const text = isPart ? firstCellText(document, selection) : undefined
    return text ? { kind: 'text', ...text } : selection
  }

  /** A formula that was written elsewhere goes on in the equation that is open. Answers whether there was one. */
  function pastesIntoEquation({ clipboardData }: ClipboardEvent): boolean {
    const text = plain(clipboardData?.getData('text/plain') ?? '').trim()
    // Exactly 500 characters still go in. Longer text and text of several lines answer false and
    // take the usual way.
    if (!props.equationCaret || isReadonly() || !text || text.length > LONGEST_FORMULA || text.includes('\n'))
      return false
    emit('mathEdit', props.equationCaret.mathId, { type: 'insert', text })
    return true
  }

  async function paste(event: ClipboardEvent): Promise<void> {
    const { clipboardData: data } = event
    // Taken once and used across all the waits below. onPaste holds back keys and presses
    // meanwhile, so that these don't fall out of step with what is shown.
    const { document, selection: chosen } = props
    if (isReadonly() || !data || !document || !chosen) return
    const adapters = registry()
    const formats = [WORD_FRAGMENT_MIME, OFFICE_TABLE_MIME_TYPE, OFFICE_IMAGES_MIME_TYPE, OFFICE_DRAWING_MIME_TYPE]
    const read = adapters.readDataTransfer(data, formats)
    // An event's data is gone after the first wait.
    const files = dataTransferImages(data)
    const isMatching = data.getData(MATCHING_PASTE_MIME) !== ''
    // Charts that came with their picture, and shapes copied by a command, have left their other forms on the page.
    const isBare = Object.keys(read.custom).length === 0
    // Looked for only if the event brought none of the known formats, which saves the wait in the
    // usual case.
    const whole = isBare ? await withLostFormats(read, formats) : read
    const taken = readCopied(whole.custom[WORD_FRAGMENT_MIME] ?? '', readClipboardHtmlToken(whole.html))
    const copied =
      taken && isTextSelection(chosen) && isCollapsed(chosen)
        ? { ...taken, fragment: besideFilledRow(document, taken.fragment, chosen.anchor) }
        : taken
    const given = !copied && hasVectorPictures(whole) ? await withDrawnPictures(whole) : whole
    // Where the page has formulas in MathML, the words are taken from its HTML in place of the
    // plain text that came along.
    const words = !copied && /<math\b/i.test(given.html) ? wordsOfPage(given.html) : given.plainText
    // Texts copied from PDF files have characters that no document can hold.
    const content = {
      ...given,
      html: withoutForbiddenCharacters(given.html),
      plainText: withoutForbiddenCharacters(words),
    }
    const { custom, plainText } = content
    const table = parseOfficeTablePayload(custom[OFFICE_TABLE_MIME_TYPE] ?? '')
    const images = parseOfficeImagesPayload(custom[OFFICE_IMAGES_MIME_TYPE] ?? '')
    const drawing = parseOfficeDrawingPayload(custom[OFFICE_DRAWING_MIME_TYPE] ?? '') ?? drawingOfImages(images)
    // Cells in their own format win over the HTML that came with them, and from here on go the
    // same way as a table from a page.
    const html = table ? officeTableToHtml(table) : content.html

    // Adapters of the host come before all the built-in ways, except for an open equation. If they
    // answer false, the paste goes on here.
    if (adapters.canPaste(content) && (await adapters.paste(content, contextOf('paste', document)))) return
    const hasTable = copied ? copied.fragment.blocks.some(({ type }) => type === 'table') : /<table\b/i.test(html)
    // Cells pasted over cells need the selection of the table; anything else is directed to the
    // text of the first one.
    const selection = hasTable ? chosen : overCells(document, chosen)
    const inCells = copied?.fragment.part && selectedCellPoint(document, selection)
    const point = selectionCollapsePoint(document, selection)
    // Decides whether the paste needs a place for whole blocks. In HTML the opening tags are
    // counted: two paragraphs or two rows are long, a single list item isn't. Plain text without
    // HTML never is.
    const isLong = copied
      ? copied.fragment.blocks.length > 1 || copied.fragment.hasEnd
      : (html.match(/<(?:p|h[1-6]|li|tr)\b/gi) ?? []).length > 1
    const at = inCells ?? (point && isLong ? placeOfBlocks(document, point) : point)
    if (!at) return

    // Rows and columns go beside the cell of the caret, also where it stands in a field.
    const { part } = copied?.fragment ?? {}
    const isBesideCell =
      (part === 'rows' || part === 'columns') &&
      findTopLevelBlock(document, at.blockId)?.type === 'table' &&
      !isFormOnly(document)
    const asked = isLong ? promptAt(document, selection)?.control : undefined
    // Within a line, a field has no room for paragraphs.
    const isInLine = asked?.inlineNodeId !== undefined && isTypedIn(asked)
    // Fields to fill in take words only, and in their own look.
    if (plainText && !isBesideCell && (isInLine || takesWordsOnly(document, selection))) {
      // Cells of sheets and whole lines end with a line end, which is no part of an answer.
      return ports.replaceSelection(plain(plainText).replace(/(?<=.)\n$/, ''))
    }
    const target = findParagraph(document, at.blockId)
    const isItem = target !== undefined && isListItem(target)
    // The item has a mark from its list already, and a typed one would stand there as a second.
    const typed = isItem ? withoutTypedMarks(plain(plainText), '') : plain(plainText)
    if (copied) {
      if (replaceEquation(copied.fragment)) return
      const wanted = isMatching ? matchingFragment(copied.fragment, document, at) : copied.fragment
      // A copy from this very controller needs no media brought along. One from elsewhere is
      // adopted first, and its pictures travel with the command as media assets.
      if (copied.origin === origin) return insertFragment(ownFragment(wanted), selection, at, typed)
      const adopted = await adoptFragment(wanted, props.extendedCharts)
      return insertFragment(adopted.fragment, selection, at, typed, adopted.mediaAssets)
    }
    if (drawing) {
      const seen = await withSeenPictures(drawing, ['diagrams'])
      const pasted = officeDrawingToFragment(
        (await withPicturedCharts(seen)) as never,
        objectRoomAt(document, at.blockId),
      )
      const blocks = mapInlineNodes(pasted.blocks, (node) =>
        node.type === 'inlineDrawing' && !node.advancedObject ? withRoomForTexts(document, node) : node,
      )
      // No text is passed, so an older choice is cleared and none is offered for a drawing.
      return insertFragment({ ...pasted, blocks }, selection, at)
    }
    const range = isTextSelection(selection) ? { anchor: selection.anchor, focus: selection.focus } : undefined
    const gone = range ? giveWay(range, at) : { commands: [], at }
    // Tried only before existing text, where whole paragraphs have to stay apart from what
    // follows. In other places only HTML with a table is taken here, and the rest goes on to the
    // paragraphs below.
    const article = html && isBeforeText(selection, at) ? importClipboardHtmlArticle(html) : undefined
    const withTable = article ?? (html ? importClipboardHtmlTable(html) : undefined)
    if (withTable) {
      const pasted = await withPictureSizes(withTable, objectRoomAt(document, at.blockId))
      await loadFontsOfTables(pasted, document)
      const inCell = isOnlyTable(pasted) ? selectedCellPoint(document, selection) : undefined
      if (inCell) {
        // Filling the selected cells has no other form to switch to, so a choice from before must
        // not stay.
        choice.value = undefined
        const cells = isMatching
          ? matchingFragment(pasted, document, inCell)
          : readableFragment(pasted, document, inCell.blockId)
        return write([{ type: 'fragment.insert', at: inCell, fragment: { ...cells, part: 'cells' } }])
      }
      // Cells of sheets fill those from the caret on, as a document's own do.
      const isInCells =
        table !== undefined && isOnlyTable(pasted) && findTopLevelBlock(document, at.blockId)?.type === 'table'
      const placed = (one: ClipboardFragment) => (isInCells ? { ...one, part: 'cells' as const } : one)
      // Ends in exactly one line feed, whether the text came with none or several, so that it
      // stays apart from the next paragraph as plain text, too.
      const text = article ? typed.replace(/\n*$/, '\n') : typed
      offerChoice(text, range ?? { anchor: at, focus: at }, gone, (now, place) => ({
        type: 'fragment.insert',
        at: place,
        fragment: placed(withFittingTables(matchingFragment(pasted, now, place), now, place.blockId)),
      }))
      const wanted = isMatching
        ? matchingFragment(pasted, document, at)
        : readableFragment(pasted, document, at.blockId)
      const fragment = placed(withFittingTables(wanted, document, at.blockId))
      // Removal and insertion go in one call, so a single undo brings back what was replaced.
      return write([...gone.commands, { type: 'fragment.insert', at: gone.at, fragment }])
    }
    if (files.length > 0 || images) {
      choice.value = undefined
      const blobs = files.length > 0 ? files : await collectOfficeImages(images!)
      const pictures = blobs.map((blob) =>
        blob instanceof File ? blob : new File([blob], 'picture', { type: blob.type }),
      )
      // Checked before anything is removed: if no picture could be collected, the selected text
      // stays.
      if (pictures.length === 0) return
      if (gone.commands.length > 0) write(gone.commands)
      return emit('imagePaste', { files: pictures, at: gone.at })
    }
    const paragraphs = html ? importClipboardHtml(html) : []
    // Such as an empty slide: nothing gives way to it.
    if (paragraphs.length === 1 && paragraphs[0]!.runs.length === 0 && !plainText.trim()) return
    if (paragraphs.length > 0) {
      offerChoice(typed, range ?? { anchor: at, focus: at }, gone, (now, place) => ({
        type: 'text.insertRich',
        at: place,
        paragraphs: matchingParagraphs(paragraphs, now, place),
      }))
      const wanted = isMatching
        ? matchingParagraphs(paragraphs, document, at)
        : readableParagraphs(withOwnEmphasis(paragraphs), document, at.blockId)
      return write([...gone.commands, { type: 'text.insertRich', at: gone.at, paragraphs: wanted }])
    }
    // Last way out, for text without usable HTML. It is plain already, so no choice is offered.
    ports.replaceSelection(typed)
  }

  return {
    pasteChoice: computed(() => (choice.value?.revision === props.document?.revision ? choice.value : undefined)),

    onCopy: (event) => void copy(event, 'copy'),

    onCut(event) {
      const { document, selection } = props
      // The default is stopped here as well, since the browser would otherwise cut from the edited
      // element by itself.
      if (isReadonly()) return event.preventDefault()
      const fragment = copy(event, 'cut')
      if (!fragment || !document || !selection) return
      const isForm = isFormOnly(document)
      // What a form asks stays in it.
      if (isForm && promptAt(document, selection)) return
      // An answer goes without its field.
      const isAnswer = isTextSelection(selection) && (isForm || !fragment.contentControls?.length)
      // The first of three ways that has an answer is taken. Only undefined passes on to the next:
      // an empty list is an answer, too, and then nothing is removed.
      const deletion =
        selectionDeleteCommands(document, selection, 'Cut') ??
        (isAnswer ? fieldEmptyingCommands(document, selection) : undefined) ??
        chosenParagraph.removal(document, selection)
      if (deletion.length > 0) write(takeOutCommands(document, fragment, deletion))
      // Runs after the deletion, to select the emptied cells again where they are still there.
      if (areCellsLeft(selection, deletion)) write([{ type: 'selection.set', selection }])
    },

    async onPaste(event) {
      if (event.defaultPrevented || isElsewhere()) return
      // Has to happen before the first wait, as the browser would otherwise insert the content
      // itself. It also applies where the canvas is read-only and paste then does nothing.
      event.preventDefault()
      if (pastesIntoEquation(event)) return
      // Pictures may have to be drawn first: what is typed or pressed meanwhile comes after them.
      await withHandsHeld(() => paste(event))
      await nextTick()
      // Where nothing could be pasted, what is done next isn't the paste.
      const { value: offered } = choice
      // If nothing was written at revision 7, a choice for 8 would still be waiting, and the next
      // typed letter would bring the document to 8 and make it show up.
      if (offered && offered.revision > (props.document?.revision ?? 0)) choice.value = undefined
    },

    async changePaste(option) {
      const pasted = choice.value
      // Cleared before the wait below, so a second call finds nothing and can't undo once more.
      choice.value = undefined
      if (option === 'source' || !pasted || pasted.revision !== props.document?.revision) return
      const { plainText, matching, before, replaced } = pasted
      // Drawn before the undo, so that the paste stays visible until its picture is ready.
      const picture = option === 'picture' ? await renderTextAsPicture(plainText) : undefined
      const { commands: remove, at } = replaced
      // Comes first and on its own: the removal and its position belong to the document without
      // the paste, which is only there again after this.
      write([{ type: 'history.undo' }])
      if (picture) {
        if (remove.length > 0) write(remove)
        // The picture is inserted by whoever handles the event, so the removal had to be written
        // separately before. The density says how many of its pixels make up one of the page.
        emit('imagePaste', { files: [picture], at, density: TEXT_PICTURE_DENSITY })
      } else if (option === 'match' && matching) write([...remove, matching(before, at)])
      else write([...remove, { type: 'text.insert', at, text: plainText }])
    },
  }
}
