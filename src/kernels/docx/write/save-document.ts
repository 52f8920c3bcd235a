/*
 * Turns the current model back into a package by editing the one that was opened, and leaves alone
 * what hasn't changed. `DocumentSaver.save` compares members of the model with those of the opened
 * document, mostly by identity, so an edit has to replace objects and never alter them in place.
 * The body is written first, then notes, comments, styles and settings; clean-up of parts and
 * links follows, then packing and a check of the review. The writers share one `SaveContext`,
 * which knows numbers, dirty ids and media for a single save. Numbers and compressed pieces live
 * in the saver and carry over to the next save. Long steps are generators, so the caller can pause
 * between them.
 */
import { declaredPrefixes, type OpenXmlPackage, PackageEditor, parseDataUrl, writeZip } from '@/ooxml'
import {
  authorNameAt,
  childrenOf,
  type CommentReply,
  type ContentControl,
  controlsRound,
  headerLines,
  holdsAny,
  type InlineNode,
  type SectionBreakBlock,
  walkInlineNodes,
  type WordBlock,
  type WordComment,
  type WordDocument,
} from '@/word/model'
import { goOn, KernelFailure, type Steps } from '@/kernels/frame'
import type { SavedCommentIdentity } from '@/word/session/model'
import { embeddedChunks } from '../convert/chunk'
import { noteMarks } from '../edit/note-marks'
import { ListSheet } from '../lists/labels'
import { AuthorNames, collectFacts, factsPart, writeFacts } from '../package/own-facts'
import type { ReadDocument } from '../read/document'
import { childOf } from '../xml/element'
import { BlockWriter } from './block-writer'
import { lastSectionElement, PieceCache, writeBody } from './body'
import { withTypedFacts, writeBoundValues } from './bound-values'
import { writeComments } from './comments'
import { renumberedNotes, risingNumbers, writeNotes } from './notes'
import { writeNumbering } from './numbering'
import { paragraphRules } from './paragraph-format'
import { type NoteNumbers, Numbers, PartWriter, type SaveContext } from './part-writer'
import { writePeople } from './people'
import { type LastChange, writeDocumentProperties } from './properties'
import { writeSettings } from './settings'
import { auditReview } from './review-audit'
import { saysTheSame, SourceIndex } from './source'
import { writeCitationLibrary } from './sources'
import { writeStyles } from './styles'
import { withWholeRanges } from './whole-ranges'

/** Told how far a long step has come. */
export type ReportProgress = (phase: string, completed: number, total: number, unit: 'bytes' | 'blocks') => void

/**
 * Beginning of the content types for parts that `edit` creates; the kind and `+xml` are put behind
 * it.
 */
const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

/** New comments get higher numbers: LibreOffice mixes up notes around a comment whose number isn't above theirs. */
const BELOW_COMMENTS = 10_000

/** Bytes that commands brought. */
export interface MediaSource {
  readonly bytes: Uint8Array
  readonly mimeType: string
  /**
   * Read for embedded files, where a suitable extension becomes that of the new part.
   */
  readonly fileName?: string
  readonly preview?: { readonly bytes: Uint8Array; readonly mimeType: string }
}

/** Drawings have pixels beside them in a document: many programs show nothing else. */
const isDrawing = ({ mimeType, preview }: MediaSource) => mimeType === 'image/svg+xml' && preview !== undefined

/** Writes one document again and again. Parts that say the same are copied as they were packed. */
export class DocumentSaver {
  /** Of people whose ids the file holds in their place. */
  private readonly authorNames: AuthorNames | undefined
  /**
   * Keeps compressed pieces of the body from one save to the next. `prepare` fills it ahead of the
   * first save.
   */
  private readonly pieces: PieceCache
  /**
   * The three tables of numbers belong to the saver and not to one save, so a number that
   * `setCommentIdentities` puts in is there for every later save.
   */
  private readonly footnotes: Numbers
  private readonly endnotes: Numbers
  private readonly comments: Numbers

  constructor(
    private readonly file: OpenXmlPackage,
    private readonly read: ReadDocument,
    private readonly media: (assetId: string) => MediaSource | undefined,
  ) {
    this.authorNames = AuthorNames.of(file)
    // Names of authors are put into the text before it is compressed, since a compressed piece
    // can't be changed afterwards. Without a table of names the text goes through as it is.
    this.pieces = new PieceCache((text) => this.authorNames?.inText(text) ?? text)
    const { document, context } = read
    // Cuts the prefix off the ids that the reader gave, so `word-footnote-3` marks 3 as taken.
    // Zero is taken for all three kinds, and the numbers of separators are passed in because those
    // aren't among the notes.
    const numbers = (prefix: string, records: readonly { readonly id: string }[], taken: readonly string[] = []) =>
      new Numbers(prefix, ['0', ...taken, ...records.map(({ id }) => id.slice(prefix.length))])
    this.footnotes = numbers('word-footnote-', document.footnotes, context.separatorNumbers.footnote)
    this.endnotes = numbers('word-endnote-', document.endnotes, context.separatorNumbers.endnote)
    // Replies are counted with their threads, because both are comments with numbers of their own
    // in the package.
    this.comments = numbers(
      'word-comment-',
      document.comments.flatMap((one) => [one, ...(one.replies ?? [])]),
      [String(BELOW_COMMENTS)],
    )
  }

  /** What changes between the steps isn't in the file. Only a file that `mayLoseReview` may lack parts of the review. */
  *save(
    current: WordDocument,
    latest: LastChange | undefined,
    { report, mayLoseReview = false }: { readonly report?: ReportProgress; readonly mayLoseReview?: boolean } = {},
  ): Steps<Uint8Array<ArrayBuffer>> {
    const { document: original, body } = this.read
    const total = current.blocks.length
    report?.('serialize', 0, total, 'blocks')
    // With nothing changed the entries go out as they came in. Leaving here also keeps the
    // signatures, which the way below removes. Names of authors may still have to be put in, and
    // then the package does go through an editor.
    if (isSameDocument(current, original)) {
      report?.('serialize', total, total, 'blocks')
      const copy = new PackageEditor(this.file, undefined)
      const isRenamed = this.authorNames?.inParts(copy) ?? false
      return isRenamed ? (copy.finish() as Uint8Array<ArrayBuffer>) : writeZip(this.file.entries.values())
    }
    // From here on this document counts, also for the audit at the end, and no longer `current`.
    const document = { ...current, blocks: withWholeRanges(current.blocks, original.blocks) }
    const editor = new PackageEditor(this.file, undefined)
    // Must exist before any part is written: it settles the numbers of notes and comments that the
    // body, the notes and the comments have to agree on.
    const save = this.context(document, editor)
    const mainPath = this.file.mainPart!
    const main = new PartWriter(save, mainPath, body.part.source, body.part.relationships)

    // Relationships that a rewritten part no longer names, by the path of the part. They are
    // collected now and removed at the end, when all other parts have been written.
    const lostLinks = new Map<string, Iterable<string>>()
    const isBodyWritten = needsBody(document, original)
    if (isBodyWritten) {
      const written = yield* writeBody(main, this.read, document)
      // Pieces that an earlier save or `prepare` has compressed come from the cache, so a small
      // change in a long body stays cheap.
      editor.write(mainPath, yield* this.pieces.compress(written.pieces))
      lostLinks.set(mainPath, written.lostLinks)
    }
    for (const kind of ['footnote', 'endnote'] as const) {
      const notesOf = (one: WordDocument) => ({
        notes: one[`${kind}s`],
        separators: one.settings[`${kind}Separators`],
      })
      const [now, before] = [notesOf(document), notesOf(original)]
      // Notes can be the same objects and still need writing, since a control in their text may
      // have changed or a comment on them may have got another number.
      if (now.notes.some(save.isDirtyNote) || !saysTheSame(now, before)) writeNotes(save, mainPath, kind, now, before)
    }
    // New notes count here, too: they can lift comments to higher numbers, and the comments part
    // has to follow the marks in the body.
    if (document.comments !== original.comments || hasNewNotes(document, original)) {
      writeComments(save, mainPath, document.comments, original.comments)
    }
    // Tracked changes name authors as well, so a new reviser without a single comment still has to
    // be listed.
    if (document.comments !== original.comments || document.revisions !== original.revisions) {
      writePeople(save, mainPath, document)
    }
    // Rewrites a part that belongs to the main one, such as `word/styles.xml`. The source is read
    // through the editor, so it includes what this save has already written. A part that is
    // missing begins as an empty root, and it is added and related only if the writer puts
    // something into it.
    const edit = (kind: string, write: (source: string) => string) => {
      const known = this.file.relatedPart(mainPath, kind)
      const path = known ?? `word/${kind}.xml`
      const source = (known && editor.text(known)) || emptyPart(kind, save.isStrict)
      const text = write(source)
      // Equal text means no write, so the part stays as it was packed, and no empty part appears
      // where there was none.
      if (text === source) return
      if (known) editor.write(path, text)
      else {
        editor.add({ path, contentType: `${TYPES}.${kind}+xml`, content: text })
        editor.relate(mainPath, kind, path)
      }
    }
    // The language is a member of the metadata, but the file keeps it with the styles.
    const hasNewLanguage = document.metadata.language !== original.metadata.language
    if (document.styles !== original.styles || document.tableStyles !== original.tableStyles || hasNewLanguage) {
      edit('styles', (source) => writeStyles(save, document, original, source))
    }
    if (document.numberingDefinitions !== original.numberingDefinitions) {
      edit('numbering', (source) => writeNumbering(document, original, source))
    }
    // Needs no condition of its own: `edit` drops the result when it equals the source.
    edit('settings', (source) => writeSettings(document, original, source))
    writeDocumentProperties(save, document, original, latest)
    writeBoundValues(save, document, original)
    if (document.citationLibrary !== original.citationLibrary) writeCitationLibrary(save, document.citationLibrary)
    // Runs after the writers, so that names in the parts they wrote are replaced, too. A body that
    // was written is left out, since its text went through the same step on the way into the piece
    // cache.
    this.authorNames?.inParts(editor, isBodyWritten ? mainPath : undefined)
    this.writeOwnFacts(document, save)
    dropChunks(editor, mainPath, document, original)
    dropSignatures(editor)
    // Has to come after the writing and dropping above, because what is still in use is settled
    // only then.
    editor.removeUnused(lostLinks)
    report?.('serialize', total, total, 'blocks')
    const size = this.file.entries.size
    report?.('compress', 0, size, 'bytes')
    yield* editor.packing()
    const bytes = editor.finish() as Uint8Array<ArrayBuffer>
    report?.('compress', size, size, 'bytes')
    // Gives the caller a chance to pause between packing and the audit, which works on the whole
    // file again.
    yield
    if (!mayLoseReview) {
      // Looks at the finished bytes and not at the model. It gets the numbers from the context of
      // this save, which may differ from those in `this.comments` when new notes have lifted them.
      auditReview(bytes, document, (id) => save.comments.of(id), { file: this.file, document: original })
    }
    return bytes
  }

  /**
   * The unfinished work of `prepare`, kept so that the next call goes on where the last one
   * stopped.
   */
  private preparation: Steps<unknown> | undefined
  private isPrepared = false

  /**
   * Compresses the document as it was opened for about so long, since the first save of a long one would take too much
   * time at once. True when all is ready; from then on a save only costs what has changed.
   */
  prepare(milliseconds: number): boolean {
    if (this.isPrepared) return true
    this.preparation ??= this.prepareInSteps()
    // Runs the steps until the time is used up or they end. A missing `done` counts as not
    // finished, and the caller has to call again.
    this.isPrepared = goOn(this.preparation, milliseconds).done ?? false
    return this.isPrepared
  }

  /**
   * Takes the same way as a save, but for the document as it was opened and with an editor that is
   * thrown away. What stays is the content of the piece cache. Without a main part it ends at
   * once, and `prepare` then reports that it is ready.
   */
  private *prepareInSteps(): Steps<unknown> {
    const { mainPart } = this.file
    if (mainPart === undefined) return
    const { document, body } = this.read
    const save = this.context(document, new PackageEditor(this.file, undefined))
    const main = new PartWriter(save, mainPart, body.part.source, body.part.relationships)
    const { pieces } = yield* writeBody(main, this.read, document)
    yield* this.pieces.compress(pieces)
  }

  /** What the format has no place for. An item of before goes when there is nothing left to hold. */
  private writeOwnFacts(document: WordDocument, { editor, comments }: SaveContext): void {
    // Facts about comments name them by number, so the numbers have to be those of this save.
    const facts = collectFacts(document, (id) => comments.of(id))
    const known = factsPart(this.file)
    const mainPath = this.file.mainPart!
    // An existing part is overwritten in place, and it is removed together with its relationship
    // when no facts are left. A new one gets a free path, so that other custom items in the file
    // aren't touched.
    if (known && facts) editor.write(known.path, writeFacts(facts))
    else if (known) {
      editor.remove(known.path)
      editor.unrelate(mainPath, known.id)
    } else if (facts) {
      const path = editor.freePath('customXml/item%.xml')
      editor.add({ path, contentType: 'application/xml', content: writeFacts(facts) })
      editor.relate(mainPath, 'customXml', path)
    }
  }

  /**
   * Durable ids from an earlier save, by comment. They go before the id in the comment itself.
   */
  private readonly durableIds = new Map<string, string>()

  /** New messages in two copies of a document may have one id: by whom and when they were written tells them apart. */
  private durableId({ id, durableId, author, createdAt }: CommentReply): string {
    // The name is derived from the id, the author and the time, so the same message leads to the
    // same name again. It is a function so that nothing is made when an id is already known.
    const made = () => this.read.context.paragraphIds.named(`durable ${id} ${author} ${createdAt}`)
    return this.durableIds.get(id) ?? durableId ?? made()
  }

  /** Gives comments the names in the package that they had when they were last saved. */
  setCommentIdentities(identities: readonly SavedCommentIdentity[]): void {
    const messages = this.read.document.comments.flatMap((thread) => [thread, ...(thread.replies ?? [])])
    // Covers replies as well as threads. A message that was added after opening isn't in this map,
    // and its number then comes from the saved identity.
    const inFile = new Map(messages.map(({ id, sourceId }) => [id, sourceId]))
    for (const { commentId, wordId, durableId } of identities) {
      // Markup that is copied from the opened file names comments by the numbers that they have there.
      const number = inFile.get(commentId) ?? wordId
      // Either value may be missing; what is missing leaves the tables as they are, and a number
      // or id is then found in the usual way.
      if (number !== undefined) this.comments.set(commentId, number)
      if (durableId !== undefined) this.durableIds.set(commentId, durableId)
    }
  }

  /**
   * Comments of the opened file get numbers above those of the notes when there are new ones, as LibreOffice needs it. The
   * others keep theirs.
   */
  private commentNumbers(document: WordDocument): NoteNumbers {
    if (!hasNewNotes(document, this.read.document)) return this.comments
    // A comment with the number 3 is looked up a second time under another key, `above notes:` and
    // its id, and so gets a number of the upper range. The entry for 3 stays in the table, which
    // lets `context` find the moved comments by comparing the two answers. One that already has
    // 10,000 or more is left alone.
    return {
      of: (id) => {
        const number = this.comments.of(id)
        return Number(number) < BELOW_COMMENTS ? this.comments.of(`above notes: ${id}`) : number
      },
    }
  }

  /** How the messages of all threads are named in the package. */
  commentIdentities(document: WordDocument): SavedCommentIdentity[] {
    const { comments } = document
    // Uses the same rule as a save of this document, so the names that are handed out are those in
    // the package.
    const numbers = this.commentNumbers(document)
    // A record is a reply when its id isn't that of its thread. An `externalId` is left out
    // altogether when there is none, not set to undefined.
    const identity = (record: CommentReply, threadId: string): SavedCommentIdentity => ({
      commentId: record.id,
      threadId,
      reply: record.id !== threadId,
      ...(record.externalId !== undefined && { externalId: record.externalId }),
      wordId: numbers.of(record.id),
      durableId: this.durableId(record),
    })
    return comments.flatMap((thread) => [thread, ...(thread.replies ?? [])].map((one) => identity(one, thread.id)))
  }

  /** The stretch of the body that a path leads into. */
  private groupOf(path: string | undefined): number | undefined {
    const { children, groups } = this.read.body
    // Cuts the path at the first dot, so `body-12.3.0` is looked up as `body-12`. Other paths,
    // such as those of notes or headers, and blocks that are new have no group.
    const place = path?.startsWith('body-') ? children.get(/^[^.]*/.exec(path)![0]) : undefined
    if (!place) return undefined
    let low = 0
    let high = groups.length - 1
    // Searches for the last group that starts at or before the place. With starts of 0, 40 and 90
    // and a place of 50, the first middle is 1 and fits, the next is 2 and doesn't, and the answer
    // is 1. The groups have to be sorted by their start.
    while (low < high) {
      // Rounds up. With `low` at 1 and `high` at 2, rounding down would give 1 again and the loop
      // would never end.
      const middle = (low + high + 1) >> 1
      if (groups[middle]!.start <= place[0]) low = middle
      else high = middle - 1
    }
    return low
  }

  /**
   * Shared by all contexts of this saver, so what one save or `prepare` enters is there for the
   * next.
   */
  private readonly identifiedGroups = new Map<number, string>()

  /**
   * Gathers what the writers of one save have in common. The set of dirty ids is completed before
   * the object is returned, and the functions in it then answer from that set.
   */
  private context(document: WordDocument, editor: PackageEditor): SaveContext {
    const { document: original, body, context } = this.read
    const lists = new ListSheet(document.numberingDefinitions, document.styles)
    const sources = new SourceIndex(context, body)
    const numbersOf = (kind: 'footnote' | 'endnote', numbers: Numbers) =>
      risingNumbers(numbers, document[`${kind}s`], original[`${kind}s`], context.separatorNumbers[kind])
    const [footnotes, endnotes] = [numbersOf('footnote', this.footnotes), numbersOf('endnote', this.endnotes)]
    const dirty = dirtyIds(document, original)
    const renumbered = new Set([
      ...renumberedNotes('footnote', document.footnotes, footnotes),
      ...renumberedNotes('endnote', document.endnotes, endnotes),
    ])
    if (renumbered.size > 0) {
      // The mark in the text names the number of its note. When the number changes, the markup of
      // the mark can't be copied, although the model of the paragraph is the same.
      for (const { id, noteId } of noteMarks(document.blocks)) if (renumbered.has(noteId)) dirty.add(id)
    }
    const comments = this.commentNumbers(document)
    // The same holds for comments that new notes have lifted: their anchors in the body have to be
    // written with the new number.
    for (const { id } of document.comments) if (comments.of(id) !== this.comments.of(id)) dirty.add(id)
    // The strict form of the format has another namespace. It is declared at the root, so the
    // beginning of the part is enough to look through.
    const isStrict = body.part.source.slice(0, 4096).includes('purl.oclc.org/ooxml/wordprocessingml')
    const identities = document.authorIdentities
    const controls = withTypedFacts(document, original)
    const originalControls = new Map(original.contentControls.map((one) => [one.id, one]))
    // Compares what the controls say and leaves out where they stand, so a control whose blocks
    // merely got other ids isn't counted as changed.
    const changedControls = controls.filter((one) => !saysTheSame(factsOf(one), factsOf(originalControls.get(one.id))))
    const paragraphIds = context.paragraphIds
    return {
      editor,
      file: this.file,
      sources,
      identifiedGroups: this.identifiedGroups,
      lists,
      styles: document.styles,
      paragraphIds,
      footnotes,
      endnotes,
      comments,
      durableId: (comment) => this.durableId(comment),
      threads: new Map(document.comments.map((one: WordComment) => [one.id, one])),
      controls: new Map(controls.map((one) => [one.id, one])),
      originalControls,
      controlPaths: context.controlPaths,
      changedControls,
      controlsByBlock: controlsRound(document.contentControls),
      controlsByRow: controlsRound(document.contentControls, (one) => one.rowIds),
      paragraphRules: paragraphRules(lists),
      isStrict,
      sectionEnds: new Map(),
      writeBlocks: (part, blocks) => BlockWriter.write(part, blocks),
      // With an empty set there is no need to walk through the block, which spares the usual save
      // a visit to each node of the document.
      isDirty: (block) => dirty.size > 0 && isDirty(block, dirty),
      isDirtyNode: (node) => dirty.size > 0 && isDirtyNode(node, dirty),
      // A note is dirty through a changed control in its body or through a run with a dirty
      // comment. Its ids aren't looked up in the set, since notes are written as a whole part.
      isDirtyNote: ({ body = [] }) =>
        holdsAny(body, changedControls) ||
        body.some(({ runs }) => runs.some(({ comments }) => comments?.some((id) => dirty.has(id)))),
      isSameBlock,
      // Properties can be equal while a header still holds a control with new content, and the old
      // markup wouldn't show that.
      isSameSection: (a, b) =>
        a !== undefined &&
        b !== undefined &&
        (a === b || saysTheSame(a, b)) &&
        !headerLines(a).some((lines) => holdsAny(lines, changedControls)),
      groupOf: (block) => this.groupOf(block.sourcePath),
      // Finds the opened markup of a section. For the last one it stands at the end of the body,
      // for the others in the paragraph that closes them. With sections A and B, index 0 looks for
      // the break that leads to B and takes the section properties from the paragraph before it. A
      // result of undefined means that there is no such markup to start from.
      sectionElement: (index) => {
        if (index === original.sections.length - 1) return lastSectionElement(body)
        const following = original.sections[index + 1]!
        const breakAt = original.blocks.findIndex(
          (block) => block.type === 'sectionBreak' && block.section.id === following.id,
        )
        const found = sources.element(original.blocks[breakAt - 1]?.sourcePath)
        const element = found && childOf(childOf(found.element, 'w:pPr'), 'w:sectPr')
        return element && { element, source: found!.source }
      },
      media: {
        // For a drawing with a preview this is the part with the pixels, and `drawingOf` gives the
        // part with the drawing itself. The two are stored under different keys, or the second
        // would get the path of the first.
        partOf: (assetId) =>
          this.storeMedia(editor, assetId, () => {
            const found = this.media(assetId)
            return found && isDrawing(found) ? found.preview : found
          }),
        drawingOf: (assetId) => {
          const found = this.media(assetId)
          return found && isDrawing(found) ? this.storeMedia(editor, `drawing ${assetId}`, () => found) : undefined
        },
        // The URL itself is the key, so a picture that occurs several times as the same data is
        // read and stored once in a save.
        partOfData: (url) => this.storeMedia(editor, url, () => dataOf(url)),
        embeddingOf: (assetId) => this.storeEmbedding(editor, assetId),
      },
      // An identity may have had other names at other times, so the date decides which one is
      // written. An author without an identity keeps the given name, and no author stays none.
      authorName: (author, date) => {
        if (author === undefined) return undefined
        const time = date === undefined ? undefined : Date.parse(date)
        return authorNameAt(identities, author, time) ?? author
      },
    }
  }

  /**
   * Keyed by the editor, since a path is good for one package only. The next save has another
   * editor and stores its media again, and the entries go away with the editor.
   */
  private readonly stored = new WeakMap<PackageEditor, Map<string, string>>()
  private readonly newMedia = new WeakMap<PackageEditor, readonly (MediaSource & { readonly path: string })[]>()

  /** The part that holds another program's file: a package, or else a compound file. */
  private storeEmbedding(editor: PackageEditor, assetId: string) {
    const found = this.media(assetId)
    if (!found) throw lostMedia(assetId)
    const { bytes, mimeType, fileName = '' } = found
    // Packages are ZIP files, which begin with these two bytes. The content decides here, not the
    // MIME type or the file name.
    const isPackage = bytes[0] === 0x50 && bytes[1] === 0x4b
    // Takes an extension of four letters, in lower case: `Sums.xlsx` gives `xlsx`. With `Sums.xls`
    // or no name at all a package is stored as `zip`.
    const named = /\.([a-z]{4})$/i.exec(fileName)?.[1]?.toLowerCase()
    const extension = isPackage ? (named ?? 'zip') : 'bin'
    const store = () => {
      const path = editor.freePath(`word/embeddings/${isPackage ? 'package' : 'oleObject'}%.${extension}`)
      editor.ensureDefaultType(
        extension,
        isPackage ? mimeType : 'application/vnd.openxmlformats-officedocument.oleObject',
      )
      editor.write(path, bytes)
      return path
    }
    const kind = isPackage ? ('package' as const) : ('oleObject' as const)
    // The prefix of the key keeps an embedded file apart from a picture with the same asset id.
    return { path: this.storeOnce(editor, `object ${assetId}`, store), kind }
  }

  private storeOnce(editor: PackageEditor, key: string, store: () => string): string {
    let parts = this.stored.get(editor)
    if (!parts) this.stored.set(editor, (parts = new Map()))
    let path = parts.get(key)
    // The path is entered after `store` has returned. If that throws, nothing is remembered, and
    // the next call tries again.
    if (path === undefined) parts.set(key, (path = store()))
    return path
  }

  /** The part that holds a medium; it is added when a part first needs it. Equal pictures share one. */
  private storeMedia(editor: PackageEditor, key: string, find: () => MediaSource | undefined): string {
    return this.storeOnce(editor, key, () => {
      const found = find()
      if (!found) throw lostMedia(key)
      const { bytes, mimeType } = found
      // Compares type and content with the media that this save has added. Two assets with equal
      // bytes thus lead to one part, while pictures of the opened file aren't searched.
      const equal = this.newMedia.get(editor)?.find((one) => one.mimeType === mimeType && isSame(one.bytes, bytes))
      if (equal) return equal.path
      // The extension comes from the subtype: `image/jpeg` gives `jpg`, and `image/svg+xml` loses
      // its suffix and gives `svg`. A type without a slash is stored as `bin`.
      const extension = mimeType.split('/')[1]?.replace('jpeg', 'jpg').replace(/\+.*$/, '') ?? 'bin'
      const path = editor.freePath(`word/media/image%.${extension}`)
      editor.ensureDefaultType(extension, mimeType)
      editor.write(path, bytes)
      this.newMedia.set(editor, [...(this.newMedia.get(editor) ?? []), { bytes, mimeType, path }])
      return path
    })
  }
}

/**
 * The lengths are compared first, which settles most unequal pairs without reading their bytes.
 */
const isSame = (a: Uint8Array, b: Uint8Array) => a.length === b.length && a.every((byte, index) => byte === b[index])

const lostMedia = (assetId: string) =>
  new KernelFailure('AssetUnavailable', `The bytes of ${assetId} are not available.`, { assetId })

/**
 * Without a media type there is no telling what the part would be. The result is then undefined,
 * and `storeMedia` turns that into the error for lost media.
 */
function dataOf(url: string): MediaSource | undefined {
  const data = parseDataUrl(url)
  return data?.mediaType ? { bytes: data.bytes, mimeType: data.mediaType } : undefined
}

/** Members that no part of the package says, or that others follow from. */
const DERIVED: ReadonlySet<string> = new Set(['revision', 'metadata', 'authorIdentities', 'zones', '__vmlFacts'])

/**
 * Goes through the members of both documents, so one that was added or removed counts as a change,
 * too. Members are compared by identity: an equal copy leads to a save in full, which costs time
 * but loses nothing.
 */
const isSameDocument = (document: WordDocument, original: WordDocument): boolean =>
  document === original ||
  (Object.keys({ ...document, ...original }) as (keyof WordDocument)[]).every(
    (key) => DERIVED.has(key) || document[key] === original[key],
  )

/**
 * Comments and revisions are among these because their marks stand in the text of the body.
 */
function needsBody(document: WordDocument, original: WordDocument): boolean {
  return (['blocks', 'sections', 'contentControls', 'comments', 'revisions'] as const).some(
    (key) => document[key] !== original[key],
  )
}

/** Whether the markup of one serves for the other. Labels of lists aren't written. */
export function isSameBlock(block: WordBlock | undefined, before: WordBlock): boolean {
  if (!block || block.id !== before.id || block.type !== before.type) return false
  // A break is the same when it leads to the same section. Changed properties of that section
  // aren't seen here; `isSameSection` answers for them.
  if (block.type === 'sectionBreak') return block.section.id === (before as SectionBreakBlock).section.id
  return saysTheSame(block, before)
}

function isDirtyNode(node: InlineNode, dirty: ReadonlySet<string>): boolean {
  // An anchor is looked up by its comment, since the set holds the ids of comments and the
  // anchor's own id wouldn't be found.
  if (dirty.has(node.type === 'commentAnchor' ? node.commentId : node.id)) return true
  if (node.type !== 'inlineDrawing') return childrenOf(node)?.some((child) => isDirtyNode(child, dirty)) ?? false
  // Text in shapes consists of blocks, so this goes back to `isDirty`, which may come to further
  // nodes and drawings inside.
  return node.elements.some(({ textBlocks = [] }) => textBlocks.some((block) => isDirty(block, dirty)))
}

function isDirty(block: WordBlock, dirty: ReadonlySet<string>): boolean {
  if (dirty.has(block.id)) return true
  if (block.type === 'paragraph') return block.children.some((node) => isDirtyNode(node, dirty))
  if (block.type !== 'table') return false
  // Rows are looked up by their own ids because a control can stand round rows. Cells have no such
  // check and are searched for the blocks in them.
  return block.rows.some(
    (row) => dirty.has(row.id) || row.cells.some((cell) => cell.blocks.some((inner) => isDirty(inner, dirty))),
  )
}

function hasNewNotes(document: WordDocument, original: WordDocument): boolean {
  return (['footnotes', 'endnotes'] as const).some((kind) => {
    if (document[kind] === original[kind]) return false
    const known = new Set(original[kind].map(({ id }) => id))
    // Looks for ids that the opened file didn't have. Notes that were edited or deleted don't
    // count, so comments keep their numbers then.
    return document[kind].some(({ id }) => !known.has(id))
  })
}

/** Blocks, rows and nodes whose markup names a control that has changed, and comments with other replies. */
function dirtyIds(document: WordDocument, original: WordDocument): Set<string> {
  const dirty = new Set<string>()
  // Marks all places of a control that differs from its counterpart: its blocks, its rows and its
  // inline node. A control without a counterpart counts as different.
  const compare = (now: readonly ContentControl[], before: readonly ContentControl[]) => {
    const known = new Map(before.map((one) => [one.id, one]))
    for (const control of now) {
      const old = known.get(control.id)
      if (old === control || saysTheSame(control, old)) continue
      const { blockIds = [], rowIds = [], inlineNodeId } = control
      for (const id of [...blockIds, ...rowIds]) dirty.add(id)
      if (inlineNodeId !== undefined) dirty.add(inlineNodeId)
    }
  }
  if (document.contentControls !== original.contentControls) {
    compare(document.contentControls, original.contentControls)
    // The second direction finds controls that are gone. Their old places still have the markup of
    // the control and have to be written without it.
    compare(original.contentControls, document.contentControls)
  }
  if (document.comments !== original.comments) {
    // Joins the ids of the replies to one string, so added, removed and reordered replies are
    // seen, but not other words in a reply; those are in the comments part and leave the body as
    // it is.
    const replies = (comments: readonly WordComment[]) =>
      new Map(comments.map((one) => [one.id, one.replies?.map((reply) => reply.id).join()]))
    const [now, before] = [replies(document.comments), replies(original.comments)]
    for (const [id, ids] of now) if (before.has(id) && before.get(id) !== ids) dirty.add(id)
    // The marks of a deleted one may stand where the text itself says nothing of it.
    const lost = new Set([...before.keys()].filter((id) => !now.has(id)))
    if (lost.size > 0) {
      // Walks through the opened blocks, since the anchors of a deleted comment may be missing
      // from the current ones. The id that is added belongs to what holds the anchor, not to the
      // anchor.
      walkInlineNodes(original.blocks, (node, { id }) => {
        if (node.type === 'commentAnchor' && lost.has(node.commentId)) dirty.add(id)
      })
    }
  }
  return dirty
}

/** What a control says itself, wherever it stands. */
function factsOf(control: ContentControl | undefined): Partial<ContentControl> {
  // Takes the four members about places out and keeps the rest. No control gives no facts, so a
  // new control can be compared like any other.
  const { blockIds: _, rootBlockIds: __, rowIds: ___, inlineNodeId: ____, ...facts } = control ?? {}
  return facts
}

const emptyPart = (kind: string, isStrict: boolean): string =>
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<w:${kind}${declaredPrefixes('w', isStrict)}></w:${kind}>`

/** Embedded content goes with the block that showed it. */
function dropChunks(editor: PackageEditor, mainPath: string, document: WordDocument, original: WordDocument): void {
  const chunks = embeddedChunks(original)
  if (chunks.length === 0) return
  // Compared by relationship, so a chunk that was merely moved to another place in the body keeps
  // its part.
  const left = new Set(embeddedChunks(document).map((chunk) => chunk.relationshipId))
  const parts = new Map(editor.relationshipsOf(mainPath, 'aFChunk'))
  for (const { relationshipId } of chunks) {
    if (relationshipId === undefined || left.has(relationshipId)) continue
    const path = parts.get(relationshipId)
    // The relationship goes in any case, even if no part was found for it, since nothing in the
    // body names it now.
    if (path !== undefined) editor.remove(path)
    editor.unrelate(mainPath, relationshipId)
  }
}

/** A signature no longer holds once a part that it covers has changed. */
function dropSignatures(editor: PackageEditor): void {
  // Null asks for the relationships of the package itself, where signatures have their origin. The
  // signatures are found through the origin, so they are removed before it.
  for (const [id, origin] of editor.relationshipsOf(null, 'origin')) {
    for (const [, signature] of editor.relationshipsOf(origin, 'signature')) editor.remove(signature)
    editor.remove(origin)
    editor.unrelate(null, id)
  }
}
