import { computed, ref, shallowRef, watch, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import { type LaidOutDocument, pageNumberLabels } from '@/word/canvas'
import {
  collectGeneratedLists,
  contentsLookOf,
  type DocxCommand,
  findBlock,
  findParagraph,
  type GeneratedList,
  isEmptyInlines,
  paragraphText,
  parseIndexInstruction,
  parseTocInstruction,
  placeOfBlocks,
  type TabStop,
} from '@/word/model'
import { pagesOfFields, referencePageNumbers, tocPageNumbers } from '@/word/render'
import type { RemoteTransaction } from '@/word/session'
import type { DocxEditorController } from '../editor-context'

export const LEADERS = ['dot', 'hyphen', 'underscore', 'heavy', 'middleDot', 'none'] as const
export type Leader = (typeof LEADERS)[number]

/** What the dialog for a table of contents shows. */
export interface ContentsDraft {
  readonly title: string
  readonly levels: number
  readonly pageNumbers: boolean
  readonly rightAligned: boolean
  readonly leader: Leader
  readonly hyperlinks: boolean
  /** A ready look of the entries; "template" leaves it to the styles. */
  readonly look: string
  /** Lists captions with this label in the place of headings. */
  readonly captionLabel?: string
  readonly excludeLabel: boolean
  /** Headings are listed. */
  readonly headings: boolean
  /** Paragraphs with a level of their own are listed. */
  readonly outlineLevels: boolean
  /** Entries that were marked in the text are listed. */
  readonly entryFields: boolean
  /** Paragraphs of other styles that are listed. */
  readonly styleLevels: readonly { readonly styleId: string; readonly level: number }[]
}

export interface IndexDraft {
  readonly title: string
  /** "default", or "stroke" or "pinyin" for Chinese entries. */
  readonly sortOrder: string
  readonly columns: number
  readonly headings: boolean
  readonly runIn: boolean
  readonly leader: Leader
}

/** Lists that are made of the text: contents, figures, indexes, authorities. */
export interface DocxGeneratedLists {
  /** The pages of the latest document that was laid out. */
  readonly laidOutDocument: ShallowRef<LaidOutDocument | undefined>
  /** The pages of the document as it is now; nothing when that takes too long. */
  settledPages(longest?: number): Promise<LaidOutDocument | undefined>
  readonly generatedLists: ComputedRef<readonly GeneratedList[]>
  /** The one that the caret stands in. */
  readonly activeGeneratedList: ComputedRef<GeneratedList | undefined>
  /** Below the paragraph at the caret; it comes into view, and gets its page numbers. */
  insertGeneratedList(make: (place: { readonly afterBlockId?: string }) => DocxCommand): void
  /** Lines to be filled in by hand unless it is made of the headings. */
  insertTableOfContents(title: string, isManual?: boolean): void
  insertTableOfFigures(label: string): void
  /** One list, or all. Their page numbers follow as soon as the pages are laid out. */
  updateGeneratedLists(lists?: readonly GeneratedList[], mode?: 'entire' | 'pageNumbers'): void
  /** Lists, references and numbers are worked out anew. */
  updateFields(): void
  /** Writes the pages of entries, and of references in the text, into the document as soon as they are known. */
  numberGeneratedLists(listIds: readonly string[], made?: number): Promise<void>
  /** Writes the page numbers of lists that were made or updated here, and of those whose pages have moved since. */
  renumberBeforeSaving(): Promise<void>
  /** Lists that others insert or number in a shared document are renumbered before saving like those made here. */
  noteOthersLists(transaction: Pick<RemoteTransaction, 'intents'>): void
  removeGeneratedList(listId: string): void

  readonly contentsDialogOpen: Ref<boolean>
  readonly contentsDraft: ShallowRef<ContentsDraft>
  /** For a new table unless one is given: of captions when their label is. */
  openContentsDialog(list?: GeneratedList, captionLabel?: string): void
  saveContents(): void

  readonly indexDialogOpen: Ref<boolean>
  readonly indexDraft: ShallowRef<IndexDraft>
  openIndexDialog(list?: GeneratedList): void
  saveIndex(): void
}

const MAKES_LIST: ReadonlySet<string> = new Set(['toc.insert', 'index.insert', 'authorities.insert'])

/** Long documents take a while to be laid out. */
const LONGEST_LAYOUT = 60_000
/** Nobody waits longer for a file, only for the sake of page numbers. A list that has none yet is worth more. */
const LONGEST_WAIT_OF_SAVING = 3000
const LONGEST_WAIT_FOR_FIRST_NUMBERS = 20_000

const leaderOf = (stops: readonly TabStop[] | undefined): Leader => {
  const leader = stops?.find(({ alignment }) => alignment === 'right')?.leader
  return LEADERS.find((one) => one === leader) ?? 'none'
}

/** The values that aren't the usual ones. */
function differing<Values extends object>(values: Values, usual: Partial<Values>): Partial<Values> {
  const keys = Object.keys(usual) as (keyof Values)[]
  return Object.fromEntries(
    keys.flatMap((key) => (values[key] === usual[key] ? [] : [[key, values[key]]])),
  ) as Partial<Values>
}

export function useDocxGeneratedLists(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'analyzedDocument'
    | 'tr'
    | 'applyChange'
    | 'dispatchConfirmingUnmarked'
    | 'applyChanges'
    | 'revealBlock'
    | 'isDisposed'
    | 'readonlySurface'
  >,
): DocxGeneratedLists {
  const { tr } = editor
  const laidOutDocument = shallowRef<LaidOutDocument>()
  const generatedLists = computed(() => collectGeneratedLists(editor.analyzedDocument.value))
  const currentLists = () => collectGeneratedLists(editor.snapshot.value.document)
  const afterCaret = () => {
    const { document, selection } = editor.snapshot.value
    const blockId = selection?.anchor.blockId
    return blockId !== undefined && findBlock(document, blockId) ? { afterBlockId: blockId } : {}
  }

  function settledPages(longest = LONGEST_LAYOUT): Promise<LaidOutDocument | undefined> {
    const isSettled = (layout?: LaidOutDocument) => layout?.document === editor.snapshot.value.document
    return new Promise((resolve) => {
      const finish = (layout?: LaidOutDocument) => {
        stop()
        clearTimeout(timeout)
        resolve(layout)
      }
      const timeout = setTimeout(finish, longest)
      const stop = watch(laidOutDocument, (layout) => isSettled(layout) && finish(layout))
      if (isSettled(laidOutDocument.value)) finish(laidOutDocument.value)
    })
  }

  /** The pages before anybody changed the text. Fonts that come later make others. */
  let opened: LaidOutDocument | undefined
  watch(laidOutDocument, (layout) => {
    if (layout && (!opened || layout.document.revision <= opened.document.revision)) opened = layout
  })

  let latest = 0
  let unnumbered = new Set<string>()
  /** The page numbers that were written last, by list; those of references in the text stand under "". */
  const written = new Map<string, string>()
  const keyOf = (command: DocxCommand) => ('listId' in command ? String(command.listId) : '')
  /** Commands of others say for every field whether they mark it. */
  const textOf = (command: DocxCommand) => JSON.stringify({ ...command, markDirty: undefined })

  function pageNumberCommands({ document, pages }: LaidOutDocument, listIds: ReadonlySet<string>): DocxCommand[] {
    const labels = pageNumberLabels(pages, document.sections)
    const contents = tocPageNumbers({ document, pages, labels }, listIds)
    const marks = pagesOfFields({ pages, labels }, new Set(['XE', 'TA']))
    const commands = currentLists().flatMap(({ id: listId, kind }): DocxCommand[] => {
      if (!listIds.has(listId)) return []
      if (kind === 'index') return [{ type: 'index.update', listId, resolvedPages: marks }]
      if (kind === 'tableOfAuthorities') return [{ type: 'authorities.update', listId, resolvedPages: marks }]
      const resolvedPages = contents.get(listId)
      return resolvedPages ? [{ type: 'toc.update', listId, mode: 'pageNumbers', resolvedPages }] : []
    })
    const resolvedPages = referencePageNumbers({ document, pages, labels })
    if (resolvedPages.length) commands.push({ type: 'reference.updateAll', resolvedPages })
    return commands
  }
  function applyPageNumbers(commands: readonly DocxCommand[], continuesStep: boolean) {
    if (commands.length) editor.applyChanges(commands, { source: 'system', continuesStep, untracked: true })
    for (const command of commands) written.set(keyOf(command), textOf(command))
  }
  /**
   * The page numbers on screen are live; this writes those of lists and of all references to pages into the document, for
   * other programs. One undo takes them back with the change that left the given revision.
   */
  async function writePageNumbers(lists: Iterable<string>, made?: number) {
    const request = ++latest
    for (const id of lists) unnumbered.add(id)
    const layout = await settledPages()
    if (!layout || request !== latest || editor.isDisposed()) return
    const listIds = unnumbered
    unnumbered = new Set()
    applyPageNumbers(pageNumberCommands(layout, listIds), layout.document.revision === made)
  }
  const currentRevision = () => editor.snapshot.value.document.revision
  /** Changes lists and then writes their page numbers. */
  function changeLists(lists: readonly GeneratedList[], change: () => unknown) {
    const before = currentRevision()
    change()
    const made = currentRevision()
    void writePageNumbers(
      lists.map(({ id }) => id),
      made === before ? undefined : made,
    )
  }

  /** The empty line that the caret stands in: a list asked for there takes its place. */
  function emptyLine(): string | undefined {
    const { document, selection } = editor.snapshot.value
    const block = document.blocks.find(({ id }) => id === selection?.anchor.blockId)
    const isEmpty = block?.type === 'paragraph' && isEmptyInlines(block.children) && !block.generatedList
    return isEmpty && !document.trackChanges ? block.id : undefined
  }

  /** Whoever stands before a heading wants the list above it: a line for it, which it takes the place of. */
  function lineAbove(): { readonly id: string; readonly heading: string } | undefined {
    const { document, selection } = editor.snapshot.value
    const { blockId, offset } = selection ? placeOfBlocks(document, selection.anchor) : {}
    const block = offset === 0 && document.blocks.find(({ id }) => id === blockId)
    if (!block || block.type !== 'paragraph' || block.generatedList || document.trackChanges) return undefined
    const id = `line-${crypto.randomUUID()}`
    const caret = { blockId: id, offset: 0 }
    editor.applyChanges([
      { type: 'paragraph.insert', id, before: block.id, inheritTypography: false },
      { type: 'selection.set', selection: { kind: 'text', anchor: caret, focus: caret } },
    ])
    return { id, heading: block.id }
  }

  /** People write on in an empty line behind the list, as they stood in one before. */
  function replaceLine(blockId: string) {
    const { document, selection } = editor.snapshot.value
    const behind = selection && findParagraph(document, selection.anchor.blockId)
    if (!behind || behind.id === blockId) return
    const hasLine = isEmptyInlines(behind.children)
    const id = hasLine ? behind.id : `line-${crypto.randomUUID()}`
    const caret = { blockId: id, offset: 0 }
    editor.applyChanges(
      [
        ...(hasLine ? [] : [{ type: 'paragraph.insert', id, before: behind.id, inheritTypography: false } as const]),
        { type: 'paragraph.delete', blockIds: [blockId] },
        { type: 'selection.set', selection: { kind: 'text', anchor: caret, focus: caret } },
      ],
      { continuesStep: true },
    )
  }

  /** A new list comes into view, and gets its page numbers. */
  function insertList(make: (place: { readonly afterBlockId?: string }) => DocxCommand) {
    const known = new Set(currentLists().map(({ id }) => id))
    const show = () => {
      const made = currentLists().filter(({ id }) => !known.has(id))
      if (!made[0]) return
      void editor.revealBlock(made[0].titleBlockId ?? made[0].blockIds[0]!)
      void writePageNumbers(
        made.map(({ id }) => id),
        currentRevision(),
      )
    }
    if (editor.snapshot.value.document.trackChanges) {
      // It has no mark.
      void editor.dispatchConfirmingUnmarked(make(afterCaret())).then(show)
      return
    }
    const line = emptyLine()
    const above = line === undefined ? lineAbove() : undefined
    try {
      editor.applyChange(make(afterCaret()), { continuesStep: above !== undefined })
    } finally {
      if (above) {
        const caret = { blockId: above.heading, offset: 0 }
        editor.applyChanges(
          [
            { type: 'paragraph.delete', blockIds: [above.id] },
            { type: 'selection.set', selection: { kind: 'text', anchor: caret, focus: caret } },
          ],
          { continuesStep: true },
        )
      }
    }
    if (currentLists().every(({ id }) => known.has(id))) return
    if (line !== undefined) replaceLine(line)
    show()
  }
  const insertToc = (title: string, more: Readonly<Record<string, unknown>>) =>
    insertList((place) => ({
      type: 'toc.insert',
      ...place,
      title,
      maxLevel: 3,
      tabLeader: 'dot',
      hyperlinks: true,
      ...more,
    }))

  function updateGeneratedLists(lists = currentLists(), mode: 'entire' | 'pageNumbers' = 'entire') {
    const commands = lists.flatMap(({ id: listId, kind }): DocxCommand[] => {
      if (kind === 'bibliography') return [{ type: 'bibliography.update' }]
      if (mode === 'pageNumbers') return []
      if (kind === 'index') return [{ type: 'index.update', listId }]
      if (kind === 'tableOfAuthorities') return [{ type: 'authorities.update', listId }]
      return [{ type: 'toc.update', listId, mode }]
    })
    changeLists(lists, () => commands.length && editor.applyChanges(commands))
  }

  const titleOf = (list: GeneratedList) => {
    const title = list.titleBlockId && findParagraph(editor.snapshot.value.document, list.titleBlockId)
    return title ? paragraphText(title) : ''
  }
  /** Of a style that a field code calls by its name. */
  const styleIdOf = (named: string) => {
    const { styles } = editor.snapshot.value.document
    return (
      styles.find(({ id, name }) => [id, name].some((one) => one.toLowerCase() === named.toLowerCase()))?.id ?? named
    )
  }
  const stopsOf = ({ blockIds }: GeneratedList) =>
    findParagraph(editor.snapshot.value.document, blockIds.at(-1)!)?.format.tabStops

  const contentsDialogOpen = ref(false)
  const contentsDraft = shallowRef<ContentsDraft>({
    title: '',
    levels: 3,
    pageNumbers: true,
    rightAligned: true,
    leader: 'dot',
    hyperlinks: true,
    look: 'template',
    excludeLabel: false,
    headings: true,
    outlineLevels: false,
    entryFields: false,
    styleLevels: [],
  })
  const indexDialogOpen = ref(false)
  const indexDraft = shallowRef<IndexDraft>({
    title: '',
    sortOrder: 'default',
    columns: 1,
    headings: false,
    runIn: false,
    leader: 'dot',
  })
  let edited: GeneratedList | undefined

  return {
    laidOutDocument,
    settledPages,
    generatedLists,
    activeGeneratedList: computed(() => {
      const { document, selection } = editor.snapshot.value
      const block = selection && findBlock(document, selection.anchor.blockId)
      const id = block?.type === 'paragraph' ? block.generatedList?.id : undefined
      return id === undefined ? undefined : generatedLists.value.find((list) => list.id === id)
    }),
    insertGeneratedList: insertList,
    insertTableOfContents: (title, isManual = false) =>
      insertToc(title, isManual ? { manual: true } : { contentControl: true }),
    insertTableOfFigures: (label) => insertToc('', { captionLabel: label }),
    updateGeneratedLists,
    updateFields() {
      const command: DocxCommand = { type: 'field.updateAll', includeGeneratedLists: true }
      changeLists(currentLists(), () => editor.applyChange(command))
    },
    numberGeneratedLists: (listIds, made) => writePageNumbers(listIds, made),
    noteOthersLists({ intents }) {
      for (const { command, createdBlockIds = [] } of intents) {
        if ('resolvedPages' in command) written.set(keyOf(command), textOf(command))
        if (!MAKES_LIST.has(command.type)) continue
        const made = currentLists().filter(({ blockIds }) => blockIds.some((id) => createdBlockIds.includes(id)))
        for (const { id } of made) written.set(id, '')
      }
    },
    async renumberBeforeSaving() {
      const lists = new Set(currentLists().map(({ id }) => id))
      const longest = unnumbered.size > 0 ? LONGEST_WAIT_FOR_FIRST_NUMBERS : LONGEST_WAIT_OF_SAVING
      const layout = lists.size + written.size > 0 ? await settledPages(longest) : undefined
      if (!layout || editor.isDisposed() || editor.readonlySurface.value) return
      // Other programs may have other pages: their numbers stay until somebody moves the text.
      const { mode, enforcement } = layout.document.documentProtection ?? {}
      const isLocked = enforcement !== false && (mode === 'comments' || mode === 'forms')
      const first = opened && !isLocked ? pageNumberCommands(opened, lists) : []
      const known = new Map([...first.map((command) => [keyOf(command), textOf(command)] as const), ...written])
      const isOld = (command: DocxCommand) => {
        const before = known.get(keyOf(command))
        return before !== undefined && before !== textOf(command)
      }
      applyPageNumbers(pageNumberCommands(layout, lists).filter(isOld), true)
    },
    removeGeneratedList(listId) {
      const list = currentLists().find(({ id }) => id === listId)
      if (!list) return
      void editor.dispatchConfirmingUnmarked({ type: list.kind === 'index' ? 'index.delete' : 'toc.delete', listId })
    },

    contentsDialogOpen,
    contentsDraft,
    openContentsDialog(list, captionLabel) {
      if (editor.readonlySurface.value) return
      edited = list
      const toc = parseTocInstruction(list?.instruction)
      const look = contentsLookOf(editor.snapshot.value.document.styles)
      if (list && toc) {
        const { omitPageNumberLevels: without, startLevel, endLevel, hyperlink } = toc
        const stops = stopsOf(list)
        contentsDraft.value = {
          title: titleOf(list),
          levels: endLevel,
          pageNumbers: !without || without.startLevel > startLevel || without.endLevel < endLevel,
          rightAligned: stops?.some(({ alignment }) => alignment === 'right') ?? list.pageNumberAlignment !== 'left',
          leader: leaderOf(stops),
          hyperlinks: hyperlink,
          look,
          ...(toc.captionLabel !== undefined && { captionLabel: toc.captionLabel }),
          excludeLabel: toc.excludeCaptionLabel,
          headings: toc.includeOutlineRange,
          outlineLevels: toc.useOutlineLevels,
          entryFields: toc.entryIdentifier !== undefined,
          styleLevels: toc.styleMap.map(({ style, level }) => ({ styleId: styleIdOf(style), level })),
        }
      } else {
        const { captionLabel: _, ...usual } = contentsDraft.value
        contentsDraft.value = {
          ...usual,
          title: captionLabel === undefined ? tr('docx.toc.defaultTitle') : '',
          look,
          ...(captionLabel !== undefined && { captionLabel }),
        }
      }
      contentsDialogOpen.value = true
    },
    saveContents() {
      const draft = contentsDraft.value
      const { title, captionLabel } = draft
      const toc = parseTocInstruction(edited?.instruction)
      const styleLevels = draft.styleLevels.filter(({ styleId }) => styleId.trim())
      const options = {
        title,
        minLevel: toc?.startLevel ?? 1,
        maxLevel: draft.levels,
        hyperlinks: draft.hyperlinks,
        pageNumbers: draft.pageNumbers,
        rightAlignPageNumbers: draft.rightAligned,
        tabLeader: draft.leader,
        formatPreset: draft.look,
        ...(captionLabel === undefined
          ? {
              outlineLevels: draft.headings,
              ...(styleLevels.length > 0 && { styleLevels }),
              ...(draft.outlineLevels && { useOutlineLevels: true }),
              ...(draft.entryFields && {
                entryFields: true,
                ...(toc?.entryIdentifier && { entryFieldIdentifier: toc.entryIdentifier }),
                ...(toc && toc.entryStartLevel > 1 && { entryFieldMinLevel: toc.entryStartLevel }),
                ...(toc && toc.entryEndLevel < 9 && { entryFieldMaxLevel: toc.entryEndLevel }),
              }),
            }
          : { captionLabel, ...(draft.excludeLabel && { excludeCaptionLabel: true }) }),
        // What the dialog doesn't show stays.
        ...(toc?.bookmarkName !== undefined && { bookmark: toc.bookmarkName }),
        ...(toc && differing(toc, { pageSeparator: '\t', pageSequenceIdentifier: undefined, sequenceSeparator: '-' })),
        ...(toc && differing(toc, { hidePageNumbersInWebLayout: true, preserveTabs: false, preserveNewlines: false })),
      }
      if (edited) {
        const command: DocxCommand = { type: 'toc.options', listId: edited.id, ...options }
        changeLists([edited], () => editor.applyChange(command))
      } else insertToc(title, { ...options, ...(captionLabel === undefined && { contentControl: true }) })
      contentsDialogOpen.value = false
    },

    indexDialogOpen,
    indexDraft,
    openIndexDialog(list) {
      if (editor.readonlySurface.value) return
      edited = list
      const index = parseIndexInstruction(list?.instruction)
      if (list && index) {
        const { columns, headingFormat, runIn, sortOrder = 'default' } = index
        const leader = leaderOf(stopsOf(list))
        const headings = headingFormat !== undefined
        indexDraft.value = { title: titleOf(list), columns, headings, runIn, leader, sortOrder }
      } else indexDraft.value = { ...indexDraft.value, title: tr('docx.index.defaultTitle') }
      indexDialogOpen.value = true
    },
    saveIndex() {
      const { title, columns, headings, runIn, leader, sortOrder } = indexDraft.value
      const index = parseIndexInstruction(edited?.instruction)
      // What the dialog doesn't show stays.
      const kept = index && {
        identifier: index.identifier,
        entryPageSeparator: index.entryPageSeparator,
        useYomi: index.useYomi,
        ...(headings && index.headingFormat !== undefined && { headingFormat: index.headingFormat }),
        ...differing(index, { bookmark: undefined, letterRange: undefined, languageId: undefined }),
        ...differing(index, { pageSequenceIdentifier: undefined, sequenceSeparator: '-', pageRangeSeparator: '-' }),
        ...differing(index, { crossReferenceSeparator: '. ', pageListSeparator: ', ' }),
      }
      const options = {
        ...kept,
        title,
        columns,
        includeHeadings: headings,
        runIn,
        tabLeader: leader,
        ...(sortOrder !== 'default' && { sortOrder }),
      }
      if (edited) {
        const command: DocxCommand = { type: 'index.options', listId: edited.id, ...options }
        changeLists([edited], () => editor.applyChange(command))
      } else insertList((place) => ({ type: 'index.insert', ...place, ...options }))
      indexDialogOpen.value = false
    },
  }
}
