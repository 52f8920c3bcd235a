/*
 * Builds the lists and records that a context read can include, from paragraphs and tables to
 * comments, tracked changes and layout. contextSource prepares the shared input: the controller, a
 * readable form of its document and the ids of sensitive blocks. The contextFields table maps a
 * field name to a function that takes this source and returns plain data. Most functions walk the
 * document, while the selection, the content controls and the features are asked of the
 * controller. For sensitive blocks, some lists replace the text with `redacted` and others leave
 * the entry out.
 */
import { mathAstText, serializeMathLinear, withoutMathMarkup } from '@/text/equations'
import {
  authorNameAt,
  collectCommentAnchors,
  collectGeneratedLists,
  collectReferenceTargets,
  type CommentReply,
  type ContentControl,
  documentFieldIssues,
  documentOutline,
  type FieldNode,
  fieldTypeOf,
  inlinePlainText,
  inlineText,
  noteSettings,
  numberNotes,
  paragraphsOf,
  parseFieldInstruction,
  REFERENCE_FIELD_TYPES,
  resolveReferenceSource,
  selectionSnapshot,
  styleKind,
  summarizeDocumentCitations,
  walkBlocks,
  walkInlineNodes,
  type WordComment,
  type WordDocument,
} from '@/word/model'
import type { WordEditorController } from '../../session'
import { openFormat } from './blocks'
import { drawingReadModel } from './drawing-record'
import { layoutSections } from './section-layout'
import { readableDocument, redacted, sensitiveBlockIds } from './sensitive-blocks'
import { defined } from './table-layout'

type Fields = Readonly<Record<string, unknown>>

/** What the lists are made from: one document, asked at one revision. */
export interface ContextSource {
  /**
   * Asked for what the document value doesn't hold here: selection, content controls and
   * capabilities.
   */
  readonly controller: WordEditorController
  readonly document: WordDocument
  readonly hidden: ReadonlySet<string>
  /** A content control's tag as its host wants it shown; nothing hides the control. */
  readonly showControl?: (item: Fields, control: ContentControl) => Fields | undefined
}

export const contextSource = (
  controller: WordEditorController,
  showControl?: ContextSource['showControl'],
): ContextSource => {
  // The sensitive ids are taken from the same readable document that the lists walk, so that the
  // ids match the blocks met there.
  const document = readableDocument(controller.getDocument())
  return { controller, document, hidden: sensitiveBlockIds(document), ...(showControl && { showControl }) }
}

/**
 * Lists paragraphs inside table cells as well as those in the body; containerId is the id of the
 * cell and is undefined outside tables. A sensitive paragraph keeps its entry, with the text
 * replaced.
 */
function paragraphs({ document, hidden }: ContextSource) {
  const items: Fields[] = []
  walkBlocks(document.blocks, (block, cell) => {
    if (block.type !== 'paragraph') return
    const { id, styleId, outlineLevel } = block
    const text = hidden.has(id) ? redacted : inlineText(block.children)
    items.push(defined({ id, text, styleId, outlineLevel, containerId: cell?.id }))
  })
  return items
}

/**
 * Gives the structure of tables without any text, so the sensitive ids aren't needed. `columns` is
 * the largest number of cells in a row, with spans not added in: rows of 2 and 3 cells give 3. The
 * leading 0 in Math.max matters for a table without rows, which would otherwise give -Infinity.
 */
function tables({ document }: ContextSource) {
  const items: Fields[] = []
  walkBlocks(document.blocks, (block, cell) => {
    if (block.type !== 'table') return
    items.push(
      defined({
        id: block.id,
        clientKey: block.clientKey,
        rows: block.rows.length,
        columns: Math.max(0, ...block.rows.map(({ cells }) => cells.length)),
        containerId: cell?.id,
        rowIds: block.rows.map(({ id }) => id),
        cells: block.rows.map(({ cells }) =>
          cells.map(({ id, blocks, columnSpan = 1, rowSpan = 1 }) => ({
            id,
            blockIds: blocks.map((inner) => inner.id),
            columnSpan,
            rowSpan,
          })),
        ),
      }),
    )
  })
  return items
}

/**
 * The kind picks the list by name: 'footnote' reads document.footnotes. A note without a body
 * gives an empty list of paragraphs, while its plain text is still there.
 */
function notes({ document }: ContextSource, kind: 'footnote' | 'endnote') {
  return document[`${kind}s`].map(({ id, text, body = [] }) => ({
    id,
    text,
    body: body.map((paragraph) =>
      defined({
        runs: paragraph.runs.map(({ text: run, format, hyperlink, field }) =>
          defined({ text: run, format: format && openFormat(format), hyperlink, field }),
        ),
        format: paragraph.format && openFormat(paragraph.format),
        styleId: paragraph.styleId,
      }),
    ),
  }))
}

function pictures({ document, hidden }: ContextSource) {
  const items: Fields[] = []
  walkInlineNodes(document.blocks, (node, { id: blockId }) => {
    // Pictures in sensitive paragraphs are left out altogether, alternative text and size
    // included.
    if (node.type !== 'inlinePicture' || hidden.has(blockId)) return
    const { id, altText, widthPx, heightPx } = node
    items.push(defined({ id, blockId, altText, widthPx, heightPx }))
  })
  return items
}

/**
 * Describes an equation in up to three forms: plain text, linear notation and the syntax tree.
 * Without a tree, textFallback serves for both text and linear.
 */
function equations({ document, hidden }: ContextSource) {
  const items: Fields[] = []
  walkInlineNodes(document.blocks, (node, { id: blockId }) => {
    if (node.type !== 'math' || hidden.has(blockId)) return
    const { id, ast, textFallback, display, compatibility, parseErrors } = node
    const level = compatibility?.level ?? 'supported'
    // An opaque equation is reported as not editable and its tree is held back, though text and
    // linear are still made from the tree if there is one.
    const isOpaque = level === 'opaque'
    items.push(
      defined({
        id,
        blockId,
        text: ast ? mathAstText(ast) : textFallback,
        display,
        linear: ast ? serializeMathLinear(ast) : textFallback,
        compatibility: level,
        editable: !isOpaque,
        parseErrors: parseErrors?.length ? parseErrors : undefined,
        ast: isOpaque || !ast ? undefined : withoutMathMarkup(ast),
      }),
    )
  })
  return items
}

/**
 * Needs only the document and the sensitive ids, so it can be called without a controller.
 * Drawings of the body come first, then those of headers and footers, section by section.
 */
export function drawings({ document, hidden }: Pick<ContextSource, 'document' | 'hidden'>) {
  const items: ReturnType<typeof drawingReadModel>[] = []
  walkInlineNodes(document.blocks, (node, { id: blockId }) => {
    if (node.type === 'inlineDrawing' && !hidden.has(blockId)) items.push(drawingReadModel(node, blockId))
  })
  // The walk above covers document.blocks only; headers and footers hang on the sections and need
  // their own pass.
  for (const { id: sectionId, ...section } of document.sections) {
    for (const kind of ['header', 'footer'] as const) {
      const record = section[kind]
      const contents = {
        default: record?.content,
        first: record?.firstPageContent,
        even: record?.evenPageContent,
      }
      // The default applies to a variant that is undefined, as when the section has no such header
      // or footer, and the inner loop then does nothing.
      for (const [variant, lines = []] of Object.entries(contents)) {
        // Stricter than the body walk: only SmartArt drawings are taken from headers and footers.
        // These have no body paragraph, so the section's id stands in for the block id, and
        // headerFooter tells which section, part and variant hold the drawing.
        const add = (node: Parameters<Parameters<typeof walkInlineNodes>[1]>[0]) => {
          if (node.type !== 'inlineDrawing' || node.advancedObject?.kind !== 'smartArt') return
          const headerFooter = { sectionId, kind, variant }
          items.push({ ...drawingReadModel(node, sectionId), headerFooter } as (typeof items)[number])
        }
        // A line can hold a table, whose nodes need a walk, and runs, whose objects are at hand
        // directly. Both ways end in the same test in `add`.
        for (const { table, runs } of lines) {
          if (table) walkInlineNodes([table], add)
          for (const run of runs) if (run.type === 'object') add(run.node)
        }
      }
    }
  }
  return items
}

function referenceFields({ document, hidden }: ContextSource) {
  const items: Fields[] = []
  // Collected once and passed to each lookup below, instead of being gathered anew for every
  // field.
  const targets = collectReferenceTargets(document)
  walkInlineNodes(document.blocks, (node, paragraph) => {
    // Fields within generated lists, such as a table of contents, are skipped, as are those in
    // sensitive paragraphs and those that aren't cross-references.
    if (node.type !== 'field' || paragraph.generatedList || hidden.has(paragraph.id) || !isCrossReference(node)) return
    const instruction = parseFieldInstruction(node.instruction)
    // A target stored on the node outranks the one written in the field's instruction.
    const targetId = node.target ?? instruction.target
    items.push(
      defined({
        id: node.id,
        blockId: paragraph.id,
        fieldType: fieldTypeOf(node),
        insertAs: resolveReferenceSource(document, node, targets).insertAs,
        targetId,
        targetType: 'bookmark',
        text: inlineText(node.children),
        hyperlink: instruction.hyperlink,
        preserveFormatting: instruction.preserveFormatting,
        missing: Boolean(node.missing),
        locked: node.locked,
        scope: 'document',
      }),
    )
  })
  return items
}

const isCrossReference = (field: FieldNode) => REFERENCE_FIELD_TYPES.includes(fieldTypeOf(field))

/** What can be referred to, without the hidden bookmarks that only mark a heading or caption. */
function referenceSources({ document, hidden }: ContextSource) {
  // Only the label is replaced for a sensitive block; its target ids stay, so the source can still
  // be referred to.
  const targets = collectReferenceTargets(document).map((target) =>
    hidden.has(target.blockId) ? { ...target, label: redacted } : target,
  )
  // Blocks that already have a source of their own as a heading, numbered item or caption.
  const marked = new Set(
    targets
      .filter(({ type }) => type === 'heading' || type === 'numberedItem' || type === 'caption')
      .map(({ blockId }) => blockId),
  )
  return targets.filter(({ type, targetId, blockId, endBlockId }) => {
    // A leading underscore marks a hidden bookmark, except for the _RefCaptionNumber ones. A
    // hidden bookmark is dropped only when it has no endBlockId and its block is in `marked`. So
    // `_abc` on a heading goes, since the heading itself is listed, but `_abc` on a plain
    // paragraph stays.
    const isHidden = type === 'bookmark' && targetId.startsWith('_') && !targetId.startsWith('_RefCaptionNumber')
    return !isHidden || endBlockId !== undefined || !marked.has(blockId)
  })
}

/**
 * Lists the controls as the controller reports them. For a control with a sensitive binding, the
 * checked state, choices, date, placeholder state and binding are replaced by `sensitive: true`,
 * while ids, tag, title and lock stay.
 */
function contentControls({ controller, showControl }: ContextSource) {
  return controller.getContentControls().flatMap((control) => {
    const { id, type, tag, title, lock, blockIds, rowIds, rootBlockIds, binding, inlineNodeId } = control
    const { checkBox, choices, date, showingPlaceholder } = control
    // A control without a type is taken as 'text' if it sits on an inline node and as 'richText'
    // otherwise. `checked` is true or false for a check box and undefined for others, so an
    // unticked box can be told from no box.
    const item = defined({
      id,
      type: type ?? (inlineNodeId === undefined ? 'richText' : 'text'),
      tag,
      title,
      lock,
      blockIds,
      rowIds,
      rootBlockIds,
      ...(binding?.sensitive
        ? { sensitive: true }
        : {
            checked: checkBox && checkBox.checked === true,
            choices: choices?.map(({ text }) => text),
            date: date && defined({ value: date.value?.slice(0, 10), format: date.format }),
            showingPlaceholder: showingPlaceholder || undefined,
          }),
      ...(binding &&
        !binding.sensitive && {
          binding: defined({ key: binding.key, valueType: binding.valueType, region: binding.region }),
        }),
    })
    // The host's function gets both the finished item and the raw control. If it returns
    // undefined, the control is dropped from the list.
    const shown = showControl ? showControl(item, control) : item
    return shown ? [shown] : []
  })
}

/** What people call an author whom the document knows by an id. */
const namedAuthor = ({ authorIdentities }: WordDocument, author: string | undefined) => {
  // A name is added only when it differs from the stored author, so an author already stored by
  // name isn't told twice.
  const name = author && authorNameAt(authorIdentities, author)
  return name && name !== author ? { authorName: name } : {}
}

/**
 * Serves for comments and their replies alike, calling itself for each reply. A reply has no
 * `replies` of its own, which ends the recursion.
 */
function commentRecord(document: WordDocument, comment: WordComment | CommentReply): Fields {
  // These four are taken out so that the spread of `rest` below doesn't carry them into the
  // answer; the body is used only for the test that follows.
  const { body, durableId: _, dateUtc: __, sourceId: ___, ...rest } = comment
  // True when any run has a link or a format value other than false: { bold: true } counts, {
  // bold: false } doesn't. It tells the reader that the comment holds more than its plain text
  // shows.
  const isFormatted = body?.some(({ runs }) =>
    runs.some(({ hyperlink, format }) => hyperlink || Object.values(format ?? {}).some((value) => value !== false)),
  )
  const replies = 'replies' in comment ? comment.replies : undefined
  return defined({
    ...rest,
    ...namedAuthor(document, comment.author),
    formatted: isFormatted || undefined,
    replies: replies?.map((reply) => commentRecord(document, reply)),
  })
}

/** Threads with the places where they stand now; one whose text is gone stands nowhere. */
function comments({ document }: ContextSource) {
  // Gathered once for the whole document and then looked up by comment id.
  const places = collectCommentAnchors(paragraphsOf(document))
  return document.comments.map(({ range, ...comment }) => {
    // The place found now in the text is what counts. The stored range is split off above, so that
    // an outdated one can't slip into the record.
    const place = places.get(comment.id)?.range
    const record = commentRecord(document, comment)
    if (place) return { ...record, range: place }
    // Comments on headers and footers aren't expected among the body's anchors, so they aren't
    // called detached. Elsewhere, a stored range without a present place means detached; with
    // neither, the record says nothing of a place.
    return comment.headerFooter ? record : { ...record, ...(range && { detached: true }) }
  })
}

/**
 * In characters; longer text is cut off at this length without a mark.
 */
const LONGEST_CHANGE = 400

/** Tracked changes that wait for a decision, with the text that they bring or take. */
function revisions({ document, hidden }: ContextSource) {
  // Text by revision id. One change can be spread over several nodes, so the pieces are joined in
  // document order: 'ab' and then 'cd' under one id give 'abcd'. Pieces in sensitive paragraphs
  // add `redacted` instead of their text.
  const texts = new Map<string, string>()
  walkInlineNodes(document.blocks, (node, { id }) => {
    if (node.type !== 'revision') return
    const text = hidden.has(id) ? redacted : inlinePlainText(node.children)
    texts.set(node.revisionId, (texts.get(node.revisionId) ?? '') + text)
  })
  // Settled changes are dropped here. A pending one without text, such as a change of format only,
  // is still listed but has no `text`.
  return document.revisions.flatMap((revision) => {
    if (revision.status !== 'pending') return []
    const text = texts.get(revision.id)
    const author = namedAuthor(document, revision.author)
    return [{ ...revision, ...author, ...(text && { text: text.slice(0, LONGEST_CHANGE) }) }]
  })
}

/**
 * Joins document-wide note settings, the sections that set something of their own and the label of
 * each note. Sections without such settings are left out, so their absence means that nothing is
 * overridden there.
 */
function noteFacts({ document }: ContextSource) {
  const { settings, sections } = document
  // Numbering is worked out for the whole document at once; a note that gets no number has an
  // empty label.
  const labels = numberNotes(document)
  const settingsOf = (kind: 'footnote' | 'endnote') => ({
    settings: noteSettings(document, undefined, kind),
    separators: settings[`${kind}Separators`] ?? {},
  })
  return {
    footnote: settingsOf('footnote'),
    endnote: settingsOf('endnote'),
    sections: sections
      .filter((one) => one.footnoteSettings || one.endnoteSettings || one.suppressEndnotes)
      .map(({ id, footnoteSettings, endnoteSettings, suppressEndnotes }) =>
        defined({ id, footnoteSettings, endnoteSettings, suppressEndnotes: suppressEndnotes || undefined }),
      ),
    labels: (['footnote', 'endnote'] as const).flatMap((kind) =>
      document[`${kind}s`].map(({ id }) => ({ noteId: id, kind, label: labels[kind].get(id) ?? '' })),
    ),
  }
}

/**
 * The parts of `references`. They are offered both together and singly under dotted names, so a
 * new part needs a line here and one in contextFields.
 */
const references = {
  sources: referenceSources,
  generatedLists: ({ document }: ContextSource) => collectGeneratedLists(document),
  issues: ({ document, hidden }: ContextSource) =>
    documentFieldIssues(document).filter(({ blockId }) => !hidden.has(blockId)),
  fields: referenceFields,
}

/** What `context.get` can include, in the order in which the manifest names it. */
export const contextFields: Readonly<Record<string, (source: ContextSource) => unknown>> = {
  // Without a selection the value is whatever empty value the controller returned, not a snapshot.
  selection({ controller, document }) {
    const selection = controller.getSelection()
    return selection && selectionSnapshot(document, selection)
  },
  paragraphs,
  footnotes: (source) => notes(source, 'footnote'),
  endnotes: (source) => notes(source, 'endnote'),
  contentControls,
  tables,
  pictures,
  equations,
  drawings,
  // Table styles follow the others in one list, marked by type 'table' and without formats.
  styles: ({ document }) => [
    ...document.styles.map((style) => {
      const { id, name, basedOn, nextStyleId, linkedStyleId, quickStyle, outlineLevel } = style
      return defined({
        id,
        name,
        type: styleKind(style),
        basedOn,
        nextStyleId,
        linkedStyleId,
        quickStyle,
        outlineLevel,
        textFormat: style.textFormat && openFormat(style.textFormat),
        paragraphFormat: style.paragraphFormat && openFormat(style.paragraphFormat),
      })
    }),
    ...document.tableStyles.map(({ id, name, basedOn }) => defined({ id, name, type: 'table', basedOn })),
  ],
  // Runs every part, so asking for a single dotted name is the cheaper way to get just one.
  references: (source) => Object.fromEntries(Object.entries(references).map(([key, list]) => [key, list(source)])),
  'references.sources': references.sources,
  'references.fields': references.fields,
  'references.generatedLists': references.generatedLists,
  'references.issues': references.issues,
  citations: ({ document }) => summarizeDocumentCitations(document),
  notes: noteFacts,
  layout: ({ document }) => ({ sections: layoutSections(document) }),
  // A sensitive heading keeps its level and marker, so the shape of the outline stays whole.
  outline: ({ document, hidden }) =>
    documentOutline(document).map(({ blockId, level, text, marker }) => {
      return defined({ blockId, level, text: hidden.has(blockId) ? redacted : text, marker })
    }),
  comments,
  revisions,
  features: ({ controller }) => controller.getCapabilities().features,
}
