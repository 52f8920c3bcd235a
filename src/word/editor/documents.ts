/*
 * Lets a test tool work on Word documents as a person would, without drawing pages: open answers
 * an object that types, cuts, pastes, edits at random, undoes and saves. Body text is typed
 * through canvasOf, while headers, notes and text boxes are edited in a controller of their own
 * and handed back as commands. For comparing, describeDocument reduces the model to its content,
 * without ids and with equal things said in one way. The calls share one controller and some
 * state, so their order counts: type before takeOut, cut before paste, paste before selectPasted.
 */
import {
  blockPlainText,
  childrenOf,
  createParagraph,
  type DocxCommand,
  findInlineNode,
  findParagraph,
  inlineLength,
  type InlineNode,
  inlineOffsetOf,
  type ParagraphBlock,
  paragraphsOf,
  paragraphStyleId,
  paragraphText,
  promptAt,
  resolveWriteCapabilities,
  stableStringify,
  type TableBlock,
  tracksChanges,
  walkBlocks,
  typingOffset,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordNote,
  type WordSelection,
} from '@/word/model'
import { createWordEditorController, type WordEditorController } from '@/word/session'
import { anyCommand } from '@/kernels/docx/random-command.fixture'
import {
  describer,
  type Dice,
  type Hands,
  keptByHands,
  type Piece,
  type TextPlace,
} from '../../../tools/documents/hands'
import { onlyTransfer } from '../../../tools/documents/transfer'
import { createClipboardController } from '../canvas/clipboard/clipboard-controller'
import { createTyping, type Typing } from '../canvas/input/typing'
import { caretAt, createDocumentRanges, isTextSelection } from '../canvas/selection/document-ranges'
import { fieldPreviewValue, type PreviewFacts } from '../regions/field-preview'
import {
  emptyDraft,
  headerFooterCommands,
  isLinked,
  regionContentOf,
  withContent,
} from '../regions/header-footer-draft'
import { noteBody, noteDocument } from '../regions/note-content'
import { regionContent, regionDocument } from '../regions/region-content'
import { textBoxBlocks, textBoxDocument } from '../regions/text-box-content'

/** Names of the session and of the file, and what follows from other things. */
const OWN = new Set(
  (
    'id revisionId contentControlId commentId footnoteId endnoteId sourcePath sourceParaId sourceId sourceType sourceAnchors ' +
    'relationshipId svgRelationshipId partPath listId groupId rangeRole markup ooxml dirty ' +
    'blockIds rootBlockIds rowIds inlineNodeId parentId range marker durableId externalId numbering ' +
    'previousChildren __docxSourceSoftBreakFormats styleId'
  ).split(' '),
)
/**
 * Inline nodes that carry running text or wrap it; the describer is told to treat them as pieces
 * of a text.
 */
const PIECES = new Set(['text', 'hyperlink', 'inlineGroup', 'bookmark', 'field', 'commentAnchor', 'revision'])

/**
 * For lists whose order doesn't count: each item becomes a string with its keys in a fixed order,
 * and the strings are sorted.
 */
const sorted = (items: readonly unknown[]) => items.map((item) => stableStringify(item)).sort()

type Fields = Readonly<Record<string, unknown>>

/** Files have comments round insertions and deletions, never within them. */
const commentsOutside = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
  nodes.flatMap((node) => {
    // The revision is split at its direct children. An insertion of a, a commented b and c becomes
    // an insertion of a, a comment around an insertion of b, and an insertion of c. Revisions
    // without such a comment stay whole.
    if (node.type !== 'revision' || !node.children.some(({ type }) => type === 'commentAnchor')) return node
    return node.children.map((child) =>
      child.type === 'commentAnchor'
        ? { ...child, children: [{ ...node, children: child.children }] }
        : { ...node, children: [child] },
    )
  })

/** Repeats of the same text left out, and what can be said in two ways said in one. */
function simplified(record: Fields): Fields {
  // Where there is a body, blocks of text or content, the record's text merely repeats them and is
  // left out below.
  const isWhole = ['body', 'textBlocks', 'content'].some((whole) => record[whole] !== undefined)
  const kept = Object.entries(record).filter(([key, value]) => {
    // For the keys named here false means the same as a missing value, so it is dropped. Any other
    // false is kept, and the rules below aren't asked.
    if (value === false)
      return !/^(?:subscript|superscript|quickStyle|.*linkedToPrevious|different.*|includePageNumber)$/i.test(key)
    // The link does its work in the last step of this filter, where it drops the copied content,
    // so the flag itself needn't be compared. The section of a section break goes, too, since
    // sections are described by themselves.
    if (/linkedToPrevious$/i.test(key) || (key === 'section' && record.type === 'sectionBreak')) return false
    if (key === 'text' || /^(?:first|even)PageText$/.test(key)) return !isWhole && key === 'text'
    // Finds the flag that belongs to a key: firstPageContent asks firstPageLinkedToPrevious, and
    // content asks linkedToPrevious. If the flag is true the key is dropped; a key without such a
    // flag stays.
    const [, variant] = /^(first|even)Page(?:Content|Format)$/.exec(key) ?? []
    // A header that shows another one keeps a copy of it.
    return record[variant ? `${variant}PageLinkedToPrevious` : key === 'content' ? 'linkedToPrevious' : ''] !== true
  })
  // A new object, so that the changes below don't reach the record of the model.
  const fields: Record<string, unknown> = Object.fromEntries(kept)
  if (Array.isArray(fields.children)) fields.children = commentsOutside(fields.children as readonly InlineNode[])
  if (fields.verticalAlign === 'center') fields.verticalAlign = 'middle'
  // Follows from the letters; files say it once their text has changed.
  if (record.type === 'text') fields.format = { ...(record.format as Fields), rightToLeft: undefined }
  // Objects are counted by their names.
  if (record.type === 'inlineDrawing' || record.type === 'inlinePicture')
    fields.name = String(record.name).replace(/\d+$/, '')
  // Only records with runs go on from here. Their alignment and tab stops may stand beside the
  // format or within it; both are moved into it, so that the two ways compare as equal.
  if (!record.runs) return fields
  const { alignment, tabStops, format, ...line } = fields
  return {
    ...line,
    format: { ...(format as Fields), ...(alignment ? { alignment } : {}), ...(tabStops ? { tabStops } : {}) },
  }
}

/** A comment on a paragraph before and one behind covers deleted text between them, too, once it comes from a file. */
const isDeleted = (nodes: readonly InlineNode[]): boolean =>
  nodes.length > 0 && nodes.every((node) => node.type === 'revision' && node.changeType === 'delete')

/**
 * Takes a function and not a document, so that each call describes the state of that moment, also
 * after edits.
 */
function describeDocument(current: () => WordDocument): Pick<Hands, 'content' | 'join'> {
  const { describe, join } = describer({
    own: OWN,
    isPiece: ({ type, text }) => PIECES.has(String(type)) || (type === undefined && text !== undefined),
    // Wrappers that say nothing by themselves: a group with neither a control nor a phonetic
    // guide, and a comment that holds nothing but deleted text.
    isPlain: ({ type, contentControlId, phoneticGuide, children }) =>
      (type === 'inlineGroup' && contentControlId === undefined && phoneticGuide === undefined) ||
      (type === 'commentAnchor' && isDeleted(children as readonly InlineNode[])),
    simplified,
    // Ids differ between sessions, so what an id points at is compared instead: a comment by its
    // text, a control by its title, tag and type. A comment that isn't there reads “nothing”, and
    // other keys have no meaning here.
    meaning(key, name) {
      const { comments, contentControls, styles } = current()
      // Text without a style has the usual one.
      if (key === 'styleId') return name === paragraphStyleId(createParagraph(''), styles) ? undefined : name
      if (key === 'commentId') return comments.find(({ id }) => id === name)?.text ?? 'nothing'
      if (key !== 'contentControlId') return undefined
      // An id without a control gives three empty places instead of failing.
      const { title, tag, type } = contentControls.find(({ id }) => id === name) ?? {}
      return [title, tag, type]
    },
  })
  // The marks are kept by the block object, so a block that wasn't touched isn't searched again.
  // That holds as long as an edit puts a new block in place of the old one; replaced blocks drop
  // out of the weak map.
  const marks = new WeakMap<WordBlock, readonly string[]>()
  function notesIn(block: WordBlock): readonly string[] {
    let found = marks.get(block)
    if (!found) {
      const ids: string[] = []
      const visit = (nodes: readonly InlineNode[]) => {
        for (const node of nodes) {
          // The kind goes with the id, since a footnote and an endnote may have the same one.
          if (node.type === 'footnoteReference') ids.push(`footnote ${node.footnoteId}`)
          if (node.type === 'endnoteReference') ids.push(`endnote ${node.endnoteId}`)
          visit(childrenOf(node) ?? [])
        }
      }
      for (const { children } of paragraphsOf({ blocks: [block] })) visit(children)
      marks.set(block, (found = ids))
    }
    return found
  }
  const content = () => {
    const document = current()
    const { blocks, sections, styles, settings, comments, contentControls, footnotes, endnotes, trackChanges } =
      document
    // The keys have to be spelled just as notesIn spells its marks, “footnote 3” for the id 3, or
    // no mark would find its note.
    const notes = new Map<string, WordNote>([
      ...footnotes.map((note) => [`footnote ${note.id}`, note] as const),
      ...endnotes.map((note) => [`endnote ${note.id}`, note] as const),
    ])
    // Notes are described in the order of their marks in the text, whatever their order in the
    // lists. Those without a mark are merely counted: with 3 notes and marks for 2 of them,
    // unmarked is 1. A mark that comes twice counts once there.
    const marked = blocks.flatMap(notesIn)
    return {
      blocks: blocks.map(describe),
      notes: marked.map((name) => describe(notes.get(name))),
      unmarked: notes.size - new Set(marked).size,
      comments: sorted(comments.map(describe)),
      controls: sorted(contentControls.map(describe)),
      sections: sections.map(describe),
      styles: describe(styles),
      settings: describe(settings),
      trackChanges,
    }
  }
  return { content, join }
}

/** The canvas of a document, without its pages. */
function canvasOf(controller: WordEditorController, write: (commands: readonly DocxCommand[]) => void) {
  const props = {
    mode: 'edit' as const,
    autoCorrect: true,
    // Getters, so that typing and clipboard see the present document and selection and not those
    // from when the canvas was made.
    get document() {
      return controller.getDocument()
    },
    get selection() {
      return controller.getSelection()
    },
  }
  const ranges = createDocumentRanges(() => props.document)
  // A text selection is used as it is. Any other kind, such as that of a table, shrinks to a caret
  // at its focus, and without a selection there is no range.
  const editingRange = () => {
    const { selection } = props
    return isTextSelection(selection) ? selection : selection ? caretAt(selection.focus) : undefined
  }
  const typing = createTyping({ props, ranges, editingRange, write })
  const clipboard = createClipboardController({
    props,
    // No surface surrounds this canvas, so its events go nowhere and pictures have no address.
    emit: () => undefined,
    write,
    replaceSelection: (text) => typing.replaceSelection(text),
    pictureUrl: () => undefined,
  })
  return { typing, clipboard, editingRange }
}

/**
 * The codes by which a write is turned down. Callers take them for an answer and pass other errors
 * on; an error without a code is no refusal.
 */
const isRefusal = (error: unknown) =>
  ['PermissionDenied', 'ReadOnly', 'NotSupported'].includes((error as { readonly code?: string }).code ?? '')

/** A letter in a paragraph of an open document. */
function typeInto(controller: WordEditorController, typing: Typing, blockId: string, offset: number, letter: string) {
  // replaceSelection is given no place, it writes where the selection is, so the caret has to be
  // set first.
  const at = { blockId, offset }
  const selection = { kind: 'text', anchor: at, focus: at } as const
  controller.execute({ type: 'selection.set', selection })
  // The question of a control gives way to the first letter.
  if (promptAt(controller.getDocument(), selection)) return false
  // The answer false tells the caller that no letter was typed, so that there is none to take out
  // again.
  try {
    typing.replaceSelection(letter, true)
    return true
  } catch (error) {
    if (isRefusal(error)) return false
    throw error
  }
}

/**
 * Works like Backspace, so the offset has to be the place behind the letter: one that was typed at
 * 4 is taken out at 5.
 */
function takeOutOf(controller: WordEditorController, typing: Typing, blockId: string, offset: number) {
  const at = { blockId, offset }
  controller.execute({ type: 'selection.set', selection: { kind: 'text', anchor: at, focus: at } })
  typing.deleteBackward({ anchor: at, focus: at })
}

/** A header, note or text box, which is typed in as a document of its own. */
function regionPlace(
  facts: Pick<TextPlace, 'kind' | 'name' | 'part'>,
  begin: () => WordDocument,
  handOver: (edited: WordDocument) => readonly DocxCommand[],
  controller: WordEditorController,
): TextPlace | undefined {
  const texts = (document: WordDocument) => paragraphsOf(document).map(paragraphText)
  // The index of the longest text. Among equals the first wins, as only a greater length replaces
  // it, and without any paragraph the answer is 0.
  const longest = (all: readonly string[]) =>
    all.reduce((best, text, index) => (text.length > all[best]!.length ? index : best), 0)
  // The paragraph is held by its index, since begin builds the region's document anew on each
  // call. Where even the longest text is empty there is no place to type in, and the answer is
  // undefined.
  const index = longest(texts(begin()))
  if (!texts(begin())[index]) return undefined
  // Set by type and used by takeOut, which therefore may be called only after type.
  let region: { readonly own: WordEditorController; readonly typing: Typing } | undefined
  const open = async () => {
    const own = createWordEditorController({ document: begin(), documentName: 'region' })
    own.collaboration.setSiteId('region')
    await own.ready()
    // What is typed goes to the region's own controller. The main document learns of it only when
    // give is called.
    const write = (commands: readonly DocxCommand[]) =>
      void own.dispatchSemanticIntents(commands.map((command) => resolveWriteCapabilities(command)))
    return { own, typing: canvasOf(own, write).typing }
  }
  // Turns the region as it stands now into commands and runs them on the main controller in one
  // transaction.
  const give = () => controller.transact(handOver(region!.own.getDocument()))
  return {
    ...facts,
    // Read from the main document and not from the open region, so it shows what has really been
    // handed over.
    text: () => texts(begin())[index] ?? '',
    placeOf: (offset) => typingOffset(paragraphsOf(begin())[index]!, offset),
    async type(offset, letter) {
      region = await open()
      const { own, typing } = region
      if (!typeInto(own, typing, paragraphsOf(own.getDocument())[index]!.id, offset, letter)) return false
      // The region may take a letter that the main document then refuses; that counts as not
      // typed, too.
      try {
        give()
        return true
      } catch (error) {
        if (isRefusal(error)) return false
        throw error
      }
    },
    // Goes on in the session in which the letter was typed, hands the result over once more and
    // ends that session. So each call needs a type of its own before it.
    takeOut(offset) {
      const { own, typing } = region!
      takeOutOf(own, typing, paragraphsOf(own.getDocument())[index]!.id, offset)
      give()
      own.dispose()
    },
  }
}

/**
 * One width for all regions. A text box is built twice, once to be edited and once to be compared
 * with, and both have to be built alike.
 */
const WIDTH = 600

function regionPlaces(controller: WordEditorController): (TextPlace | undefined)[] {
  const document = () => controller.getDocument()
  // Fixed facts, so that the fields in a header show the same values each time its document is
  // built.
  const facts = { options: {}, sectionNumber: 1, fileName: 'Document.docx', locale: 'en' } as PreviewFacts
  const preview = (fieldType: string) => fieldPreviewValue(fieldType, facts)
  // Id and name are taken once, but the note is looked up again in each call, since an edit may
  // have replaced it. The kind also gives the name of the list and of the file's part: footnote
  // leads to footnotes and footnotes.xml.
  const notes = (['footnote', 'endnote'] as const).flatMap((kind) =>
    document()[`${kind}s`].map(({ id, text }) =>
      regionPlace(
        { kind, name: text.slice(0, 40), part: new RegExp(`${kind}s\\.xml$`) },
        () =>
          noteDocument(
            document()[`${kind}s`].find((note) => note.id === id)!,
            kind,
            document(),
            WIDTH,
          ),
        (edited) => [
          kind === 'footnote'
            ? { type: 'footnote.edit', footnoteId: id, body: noteBody(edited) }
            : { type: 'endnote.edit', endnoteId: id, body: noteBody(edited) },
        ],
        controller,
      ),
    ),
  )
  const headers = document().sections.flatMap(({ id: sectionId }, index) =>
    (['header', 'footer'] as const).flatMap((kind) =>
      (['default', 'first', 'even'] as const).map((variant) => {
        const key = { sectionId, kind, variant }
        // A linked header shows that of an earlier section and has no content of its own to type
        // in.
        if (isLinked(document().sections, emptyDraft, key)) return undefined
        const content = () => regionContentOf(document().sections, emptyDraft, key)
        return regionPlace(
          {
            kind,
            name: `${variant} ${kind} of section ${index + 1}`,
            part: /(?:header|footer|document)\d*\.xml|customXml/,
          },
          () => regionDocument(content(), document(), WIDTH, preview),
          (edited) => {
            // The new content is given the part that the present content names, so that it goes on
            // belonging to it. The draft starts out empty and so holds this one region.
            const partPath = content().find((markup) => markup.partPath)?.partPath
            const draft = withContent(emptyDraft, key, regionContent(edited, partPath))
            return headerFooterCommands(document().sections, draft)
          },
          controller,
        )
      }),
    ),
  )
  const boxes = drawingsOf(document()).flatMap(({ drawingId, elements }) =>
    elements.map(({ id: elementId, text }) => {
      // Looked up by its ids each time, as an edit replaces the nodes. Drawing and element have to
      // exist for as long as the place is used.
      const element = () => {
        const node = findInlineNode(document(), drawingId)!.node as { readonly elements: readonly WordDrawingElement[] }
        return node.elements.find(({ id }) => id === elementId)!
      }
      return regionPlace(
        { kind: 'text box', name: text?.slice(0, 40) ?? '', part: /document\d*\.xml|customXml/ },
        () => textBoxDocument(element(), document(), WIDTH),
        (edited) => {
          const blocks = textBoxBlocks(edited.blocks, textBoxDocument(element(), document(), WIDTH))
          // Blocks and plain text are changed together, so that they go on saying the same, with
          // one line for each block.
          const changes = { textBlocks: blocks, text: blocks.map(blockPlainText).join('\n') }
          return [{ type: 'drawing.element.update', drawingId, elementId, changes }]
        },
        controller,
      )
    }),
  )
  return [...notes, ...headers, ...boxes]
}

function drawingsOf(document: WordDocument) {
  const found: { readonly drawingId: string; readonly elements: readonly WordDrawingElement[] }[] = []
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      // Only elements with text count, and a drawing without any is left out. The search still
      // goes into the children of each node, also of a drawing that was passed over.
      if (node.type === 'inlineDrawing' && !node.advancedObject) {
        const elements = node.elements.filter(({ textBlocks, text }) => textBlocks?.length || text)
        if (elements.length > 0) found.push({ drawingId: node.id, elements })
      }
      visit(childrenOf(node) ?? [])
    }
  }
  for (const { children } of paragraphsOf(document)) visit(children)
  return found
}

/**
 * Types that aren't named here, such as plain text, make no piece of their own, but piecesOf still
 * looks inside them. Fields and content controls get their names there, since these depend on more
 * than the type.
 */
const KINDS: Partial<Record<InlineNode['type'], string>> = {
  footnoteReference: 'a run with a footnote',
  endnoteReference: 'a run with an endnote',
  commentAnchor: 'commented text',
  math: 'an equation',
  inlinePicture: 'a picture',
  inlineDrawing: 'a drawing',
  inlineShape: 'a shape',
  hyperlink: 'a link',
  bookmark: 'a bookmark',
}

/** What others have marked as deleted doesn't go along. */
const isRevised = ({ children, markRevision }: ParagraphBlock): boolean => {
  // Searches at any depth. The mark of the paragraph itself is asked apart from this, as it can be
  // revised while the text is not.
  const has = (nodes: readonly InlineNode[]): boolean =>
    nodes.some((node) => node.type === 'revision' || has(childrenOf(node) ?? []))
  return markRevision !== undefined || has(children)
}

function piecesOf(controller: WordEditorController): Piece[] {
  const pieces: Piece[] = []
  // There the old place keeps what was cut.
  if (tracksChanges(controller.getDocument())) return pieces
  // Answers a function that selects later on, so gathering the pieces leaves the selection as it
  // is.
  const select = (selection: WordSelection) => () => {
    controller.execute({ type: 'selection.set', selection })
    return true
  }
  const text = (blockId: string, from: number, to: number): WordSelection => ({
    kind: 'text',
    anchor: { blockId, offset: from },
    focus: { blockId, offset: to },
  })
  const { contentControls: controls } = controller.getDocument()
  const paragraphs = paragraphsOf(controller.getDocument())
  /** An empty paragraph takes over the format of what comes: so it comes from one of the same format. */
  const elsewhere =
    (home?: ParagraphBlock, isWhole = false) =>
    () => {
      // Read when the place is asked for and not when the pieces were gathered, since a cut may
      // have changed the document in between.
      const { blocks, contentControls } = controller.getDocument()
      const controlled = new Set(contentControls.flatMap(({ blockIds = [] }) => blockIds))
      const caret = blocks.findIndex(({ id }) => id === controller.getSelection()?.focus.blockId)
      // The block with the caret and its neighbours: for a caret in block 4 these are 3 to 5. If
      // the caret is in no block of the body the index is -1, and only the first block counts as
      // near.
      const near = blocks.slice(Math.max(0, caret - 1), caret + 2).map(({ id }) => id)
      const formatOf = ({ styleId, format }: ParagraphBlock) => JSON.stringify([styleId, format])
      const last = blocks.findLast(
        (block): block is ParagraphBlock =>
          block.type === 'paragraph' &&
          !near.includes(block.id) &&
          !controlled.has(block.id) &&
          !block.generatedList &&
          inlineLength(block.children) > 0 &&
          (!home || formatOf(block) === formatOf(home)),
      )
      // What comes as a whole paragraph or table goes before the first letter found there,
      // anything else behind the last. Without a fitting paragraph there is no other place.
      return (
        last && { kind: 'text', ...caretAt({ blockId: last.id, offset: isWhole ? 0 : inlineLength(last.children) }) }
      )
    }
  for (const paragraph of paragraphs) {
    const { id, children } = paragraph
    if (isRevised(paragraph)) continue
    const length = inlineLength(children)
    const isControlled = controls.some(({ rootBlockIds }) => rootBlockIds?.includes(id))
    // Reads name, which is declared further down; that works because add is called only after it
    // has been set.
    const add = (kind: string, from: number, to: number) => {
      // The control round a paragraph goes along with all that it holds, and stands in a line from then on.
      const isAll = isControlled && from === 0 && to === length
      pieces.push({
        kind,
        name,
        select: select(text(id, from, to)),
        elsewhere: isAll ? () => undefined : elsewhere(paragraph),
      })
    }
    const name = paragraphText(paragraph).slice(0, 40)
    const visit = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        const from = inlineOffsetOf(children, node.id)
        const size = inlineLength([node])
        // What has no length can't be selected. Such a node is passed over together with all that
        // it holds.
        if (from === undefined || size === 0) continue
        const kind =
          node.type === 'field'
            ? `a field ${node.fieldType}`
            : node.type === 'inlineGroup' && node.contentControlId
              ? 'a content control'
              : KINDS[node.type]
        if (kind) {
          // One place more on either side, but not beyond the line: a node from 0 to 3 in a line
          // of 10 gives 0 to 4. So the node is also moved together with text that touches it.
          const [start, end] = [Math.max(0, from - 1), Math.min(length, from + size + 1)]
          add(`${kind} with its neighbours`, start, end)
          add(kind, from, from + size)
        }
        // With more than two letters at least one lies between the outer ones: a field of 3 gives
        // its middle letter, and both of its ends stay behind.
        if (node.type === 'field' && size > 2) add('letters inside a field', from + 1, from + size - 1)
        visit(childrenOf(node) ?? [])
      }
    }
    visit(children)
    if (length > 0) add('a line', 0, length)
  }
  const { blocks } = controller.getDocument()
  blocks.forEach((block, index) => {
    const next = blocks[index + 1]
    if (block.type !== 'paragraph' || next?.type !== 'paragraph' || inlineLength(block.children) === 0) return
    // What ends a section there is hidden, and becomes a line once somebody writes in it.
    if (isRevised(block) || next.sectionBreakCarrier) return
    // Reaches to the start of the next paragraph and so takes in the paragraph's end, which “a
    // line” above leaves out. That is why a paragraph has to follow.
    const selection = { kind: 'text', anchor: { blockId: block.id, offset: 0 }, focus: { blockId: next.id, offset: 0 } }
    const kind = block.format.listType ? 'a list item' : 'a whole paragraph'
    const name = paragraphText(block).slice(0, 40)
    pieces.push({ kind, name, select: select(selection as WordSelection), elsewhere: elsewhere(block, true) })
  })
  walkBlocks(blocks, (block) => {
    if (block.type !== 'table') return
    const name = blockPlainText(block).slice(0, 40)
    // The table's id comes first, then those of the rows or cells. Without any of these the whole
    // table is meant.
    const cells = (objectIds: readonly string[]) => {
      const at = { blockId: block.id, offset: 0 }
      return select({ kind: 'table', anchor: at, focus: at, objectIds: [block.id, ...objectIds] } as WordSelection)
    }
    // A row from the middle: of 3 rows the second, of 4 the third.
    const row = block.rows[Math.floor(block.rows.length / 2)]!
    // What reaches over several rows can't come back in parts.
    const isMerged = block.rows.some(({ cells: all }) => all.some(({ rowSpan = 1 }) => rowSpan > 1))
    pieces.push({ kind: 'a table', name, select: cells([]), elsewhere: elsewhere(undefined, true) })
    // Rows and cells are offered no other place, unlike a whole table.
    const nowhere = () => undefined
    if (isMerged) return
    // With a single row, the row would be the whole table, which is a piece already.
    if (block.rows.length > 1) pieces.push({ kind: 'a table row', name, select: cells([row.id]), elsewhere: nowhere })
    // Two cells are taken, so a third is needed for something to be left in the row.
    if (row.cells.length > 2) {
      const ids = row.cells.slice(0, 2).map((cell) => cell.id)
      pieces.push({ kind: 'cells of a table', name, select: cells(ids), elsewhere: nowhere })
    }
  })
  return pieces
}

const tablesOf = ({ blocks }: WordDocument) => {
  const found: TableBlock[] = []
  walkBlocks(blocks, (block) => block.type === 'table' && found.push(block))
  return found
}

async function open(bytes: Uint8Array<ArrayBuffer>, { name }: { readonly name: string }): Promise<Hands> {
  const controller = createWordEditorController({ documentName: name })
  await controller.loadView(bytes, { documentName: name })
  const write = (commands: readonly DocxCommand[]) => void controller.transact(commands)
  const { typing, clipboard } = canvasOf(controller, write)
  const document = () => controller.getDocument()
  // A clipboard for this document alone: cut fills it, and paste reads from it.
  const transfer = onlyTransfer()
  /** Its paragraph, counted, and the place in it: ids may go on behind what comes. */
  let pastedAt = { paragraph: 0, offset: 0 }
  // The ids of the tables that were there before the last paste; selectPasted knows a new table by
  // them.
  let tables = new Set<string>()
  const setCaret = (selection: WordSelection) => void controller.execute({ type: 'selection.set', selection })

  // The paragraph is held by its id and looked up in each call, since edits replace it. Once it is
  // gone its text reads as empty, while the other calls need it to be there.
  const bodyPlace = ({ id }: ParagraphBlock): TextPlace => {
    const text = () => {
      const paragraph = findParagraph(document(), id)
      return paragraph ? paragraphText(paragraph) : ''
    }
    return {
      kind: 'paragraph',
      name: text().slice(0, 40),
      part: /document\d*\.xml|customXml/,
      text,
      placeOf: (offset) => typingOffset(findParagraph(document(), id)!, offset),
      type: (offset, letter) => typeInto(controller, typing, id, offset, letter),
      takeOut: (offset) => takeOutOf(controller, typing, id, offset),
    }
  }

  return {
    ...describeDocument(document),
    counts() {
      const { comments, footnotes, endnotes } = document()
      // Counted under the names that the OpenDocument format has for these things. A comment
      // counts together with its replies: one with 2 replies adds 3.
      return {
        'table:table': tablesOf(document()).length,
        'text:note': footnotes.length + endnotes.length,
        'office:annotation': comments.reduce((sum, { replies = [] }) => sum + 1 + replies.length, 0),
      }
    },
    state() {
      // Revision and metadata are left out, so that two states with the same content don't differ
      // merely by these.
      const { revision: _, metadata: __, ...records } = document()
      return records
    },
    // Regions come before the paragraphs of the body. Linked headers and regions without text have
    // given undefined and are dropped here, as are empty paragraphs.
    places: () => [
      ...regionPlaces(controller).filter((place) => place !== undefined),
      ...paragraphsOf(document())
        .filter(({ children }) => inlineLength(children) > 0)
        .map(bodyPlace),
    ],
    pieces: () => piecesOf(controller),
    caret: () => controller.getSelection(),
    setCaret: (caret) => setCaret(caret as WordSelection),
    cut() {
      const { blocks } = document()
      try {
        clipboard.onCut(transfer.event())
      } catch (error) {
        if (!isRefusal(error)) throw error
      }
      // A change gives the document another list of blocks, so the same list as before means that
      // nothing was cut, also after a refusal.
      return document().blocks !== blocks
    },
    async paste() {
      // Noted before the paste, as afterwards the caret stands elsewhere and the ids may have
      // moved on. There has to be a selection.
      const { blockId, offset } = controller.getSelection()!.focus
      pastedAt = { paragraph: paragraphsOf(document()).findIndex(({ id }) => id === blockId), offset }
      tables = new Set(tablesOf(document()).map(({ id }) => id))
      await clipboard.onPaste(transfer.event())
    },
    selectPasted() {
      // A table that wasn't there before is what came, and is selected as a whole. Otherwise it
      // was text, which reaches from the noted place to the caret.
      const table = tablesOf(document()).find(({ id }) => !tables.has(id))
      const end = controller.getSelection()!.focus
      if (!table) {
        const { id: blockId } = paragraphsOf(document())[pastedAt.paragraph]!
        return setCaret({ kind: 'text', anchor: { blockId, offset: pastedAt.offset }, focus: end })
      }
      const at = { blockId: table.id, offset: 0 }
      setCaret({ kind: 'table', anchor: at, focus: at, objectIds: [table.id] })
    },
    edit: (roll) => editAnything(controller, typing, roll),
    // False where there is nothing to undo; the history is asked first, so that undo isn't called
    // in vain.
    undo: () => controller.getSnapshot().history.canUndo && controller.undo() !== undefined,
    redo: () => controller.getSnapshot().history.canRedo && controller.redo() !== undefined,
    save: async () => new Uint8Array(await (await controller.save()).arrayBuffer()),
    close: () => controller.dispose(),
  }
}

function editAnything(controller: WordEditorController, typing: Typing, roll: Dice): string | undefined {
  const paragraphs = paragraphsOf(controller.getDocument())
  if (paragraphs.length === 0) return undefined
  const at = (index: number) => {
    const { id: blockId, children } = paragraphs[Math.min(index, paragraphs.length - 1)]!
    // One more than the length, since the place behind the last letter counts as well: 4 letters
    // have 5 places.
    return { blockId, offset: roll(inlineLength(children) + 1) }
  }
  // The number and order of the rolls decide what happens. Another roll added before these would
  // turn the same series of numbers into other edits.
  const index = roll(paragraphs.length)
  // The focus lies in the same paragraph or the next one, and behind the last paragraph at stays
  // with the last. Within one paragraph the focus may come before the anchor.
  const [anchor, focus] = [at(index), at(index + roll(2))]
  const put = (selection: WordSelection) => controller.execute({ type: 'selection.set', selection })
  const edits: Record<string, () => unknown> = {
    // Typing and Enter work at the selection, so it is set first; the deletions are given their
    // range directly.
    typing: () => (put(caretAt(anchor)), typing.replaceSelection('Word', true)),
    'typing over a selection': () => (put({ anchor, focus }), typing.replaceSelection('x', true)),
    Enter: () => (put(caretAt(anchor)), typing.insertEditingBreak(false)),
    Backspace: () => typing.deleteBackward(caretAt(anchor)),
    Delete: () => typing.deleteForward(caretAt(anchor)),
    'deleting a selection': () => typing.deleteBackward({ anchor, focus }),
  }
  const names = Object.keys(edits)
  // Rolls among twice as many numbers as there are names: of 12, the first 6 choose an edit from
  // the list and the others leave chosen undefined, which leads to a random command. So each way
  // gets half of the rolls.
  const chosen = names[roll(names.length * 2)]
  try {
    if (chosen) {
      edits[chosen]!()
      return `${chosen} at ${index}`
    }
    const command = anyCommand(controller.getDocument(), roll)
    // Shapes as wide as the text are measured when a file is opened.
    if (command.type === 'section.format') return undefined
    controller.execute(command)
    return command.type
  } catch (error) {
    // More is let pass than in typing: any error with a code counts as a refusal, since a random
    // command may well not fit the document. An error without a code is passed on.
    if (isRefusal(error) || (error as { readonly code?: string }).code) return undefined
    throw error
  }
}

export const documents = keptByHands({ extensions: ['docx', 'docm'], kernels: ['compact-kernel'], open })
