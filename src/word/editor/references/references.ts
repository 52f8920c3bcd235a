import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import {
  collectBookmarkTargets,
  collectReferenceTargets,
  type BookmarkListing,
  type DocxCommand,
  findBlock,
  findParagraph,
  parseSeqInstruction,
  type ReferenceOptions,
  type ReferenceTarget,
  walkInlineNodes,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import {
  type CaptionLabelPreferences,
  readCaptionPreferences,
  USUAL_NUMBERING,
  writeCaptionPreferences,
} from './caption-preferences'
import { isCollapsed } from '../formatting/text-formatting'

export interface CaptionDraft {
  readonly label: string
  readonly text: string
  readonly position: 'above' | 'below'
  readonly excludeLabel: boolean
}

export interface CrossReferenceDraft {
  /** "heading", "bookmark" and so on, or "caption:" with a label. */
  readonly type: string
  readonly targetId: string
  readonly insertAs: ReferenceOptions['insertAs']
  readonly hyperlink: boolean
  readonly search: string
}

/** Notes, links, bookmarks, captions and cross-references. */
export interface DocxReferences {
  insertNote(kind: 'footnote' | 'endnote'): void
  /** The selected text becomes an entry of the index. */
  markIndexEntry(): Promise<void>

  readonly linkDialogOpen: Ref<boolean>
  readonly linkUrl: Ref<string>
  /** Some text of one paragraph is selected. */
  readonly canInsertLink: ComputedRef<boolean>
  readonly linkUrlValid: ComputedRef<boolean>
  openLinkDialog(): void
  addLink(): void

  readonly bookmarkManagerOpen: Ref<boolean>
  readonly bookmarks: ComputedRef<readonly BookmarkListing[]>
  addBookmark(): Promise<void>
  renameBookmark(bookmark: BookmarkListing): Promise<void>
  deleteBookmark(bookmark: BookmarkListing): Promise<void>

  readonly captionDialogOpen: Ref<boolean>
  readonly captionDraft: ShallowRef<CaptionDraft>
  readonly captionLabels: ComputedRef<readonly string[]>
  /** Labels of one's own and how captions are numbered, for all documents. */
  readonly captionPreferences: ComputedRef<CaptionLabelPreferences>
  saveCaptionPreferences(preferences: CaptionLabelPreferences): void
  openCaptionDialog(): void
  insertCaption(): void

  readonly crossReferenceOpen: Ref<boolean>
  readonly crossReferenceDraft: ShallowRef<CrossReferenceDraft>
  readonly crossReferenceTypes: ComputedRef<readonly { readonly value: string; readonly label: string }[]>
  /** Those of the chosen type that hold the searched text. */
  readonly crossReferenceTargets: ComputedRef<readonly ReferenceTarget[]>
  openCrossReferenceDialog(): void
  insertCrossReference(): void
}

/** What can stand in the text for each type of target. */
export const INSERT_AS: Readonly<Record<string, readonly ReferenceOptions['insertAs'][]>> = {
  footnote: ['noteNumber', 'pageNumber', 'aboveBelow', 'noteNumberFormatted'],
  endnote: ['noteNumber', 'pageNumber', 'aboveBelow', 'noteNumberFormatted'],
  caption: ['entireCaption', 'labelAndNumber', 'captionText', 'pageNumber', 'aboveBelow'],
  heading: [
    'text',
    'pageNumber',
    'paragraphNumber',
    'paragraphNumberNoContext',
    'paragraphNumberFullContext',
    'aboveBelow',
  ],
  numberedItem: [
    'pageNumber',
    'paragraphNumber',
    'paragraphNumberNoContext',
    'paragraphNumberFullContext',
    'text',
    'aboveBelow',
  ],
  bookmark: [
    'text',
    'pageNumber',
    'paragraphNumber',
    'paragraphNumberNoContext',
    'paragraphNumberFullContext',
    'aboveBelow',
  ],
}

const WEB_ADDRESS = new Set(['http:', 'https:', 'mailto:', 'tel:'])

/** A place in the document ("#name") or an address that is safe to open. */
export function isLinkTarget(text: string): boolean {
  const url = text.trim()
  if (/^#[^\s#]+$/.test(url)) return true
  try {
    return WEB_ADDRESS.has(new URL(url).protocol)
  } catch {
    return false
  }
}

/** Letters first, then letters, digits and underscores; what other programs accept. */
export const isBookmarkName = (name: string) => /^[\p{L}_][\p{L}\p{N}_]{0,39}$/u.test(name)

const SEPARATORS = [
  [/^\s*[:：]\s*/, 'colon'],
  [/^\s*—\s*/, 'emDash'],
  [/^\s*–\s*/, 'enDash'],
  [/^\s*\.\s*/, 'period'],
  [/^\t/, 'tab'],
] as const

/** What was typed behind a caption's number, as separator and text. */
export function splitCaptionText(typed: string): Pick<DocxCommand<'caption.insert'>, 'text' | 'textSeparator'> {
  const [pattern, textSeparator] = SEPARATORS.find(([one]) => one.test(typed)) ?? ([/^\s+/, 'space'] as const)
  const text = typed.replace(pattern, '').trim()
  return { textSeparator, ...(text ? { text } : {}) }
}

export function useDocxReferences(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'analyzedDocument'
    | 'tr'
    | 'dialogs'
    | 'dispatchLegacyCommand'
    | 'selectedTable'
    | 'focusDocument'
    | 'openNote'
  >,
): DocxReferences {
  const { tr, dialogs } = editor
  const selection = () => editor.snapshot.value.selection
  const linkDialogOpen = ref(false)
  const linkUrl = ref('')
  const bookmarkManagerOpen = ref(false)
  const captionDialogOpen = ref(false)
  const crossReferenceOpen = ref(false)
  const builtInLabels = () =>
    ['captionEquation', 'captionFigure', 'captionTable'].map((key) => tr(`docx.references.${key}`))
  const captionDraft = shallowRef<CaptionDraft>({ label: '', text: '', position: 'below', excludeLabel: false })
  const crossReferenceDraft = shallowRef<CrossReferenceDraft>({
    type: 'heading',
    targetId: '',
    insertAs: 'text',
    hyperlink: true,
    search: '',
  })

  const captionPreferences = shallowRef(readCaptionPreferences())
  const captionLabels = computed(() => {
    const labels = new Set([...builtInLabels(), ...captionPreferences.value.labels])
    walkInlineNodes(editor.analyzedDocument.value.blocks, (node) => {
      const sequence = node.type === 'field' ? parseSeqInstruction(node.instruction) : undefined
      if (sequence) labels.add(sequence.identifier)
    })
    return [...labels].sort((a, b) => a.localeCompare(b))
  })
  const canInsertLink = computed(() => {
    const { selection: selected } = editor.snapshot.value
    return !!selected && !isCollapsed(selected) && selected.anchor.blockId === selected.focus.blockId
  })
  const linkUrlValid = computed(() => isLinkTarget(linkUrl.value))
  const bookmarks = computed(() => collectBookmarkTargets(editor.analyzedDocument.value))
  const targets = computed(() => collectReferenceTargets(editor.analyzedDocument.value))
  const typeOf = (target: ReferenceTarget) =>
    target.type === 'caption' ? `caption:${target.captionLabel ?? ''}` : target.type

  const askBookmarkName = (value: string, title: string) =>
    dialogs.prompt(tr('bookmarks.nameHint'), {
      title,
      value,
      required: true,
      confirmLabel: title,
      validate: (name) => {
        if (!isBookmarkName(name)) return tr('bookmarks.invalidName')
        const isTaken = name !== value && bookmarks.value.some((bookmark) => bookmark.name === name)
        return isTaken ? tr('bookmarks.nameTaken') : undefined
      },
    })

  const captionTarget = () => editor.selectedTable.value?.id ?? selection()?.anchor.blockId

  return {
    insertNote(kind) {
      const at = selection()?.focus
      if (!at) return
      const notes = () => editor.snapshot.value.document[`${kind}s`]
      const known = new Set(notes().map(({ id }) => id))
      editor.dispatchLegacyCommand({ type: `${kind}.add`, at, body: [{ runs: [], format: {} }] })
      const made = notes().find(({ id }) => !known.has(id))
      // Its text comes next.
      if (made) editor.openNote.value = { kind, id: made.id }
    },
    async markIndexEntry() {
      const { selection: selected } = editor.snapshot.value
      if (!selected) return
      const text = 'text' in selected && typeof selected.text === 'string' ? selected.text : ''
      const main = await dialogs.prompt(tr('docx.index.entryHint'), {
        title: tr('docx.index.markEntry'),
        value: text.replace(/\s+/g, ' ').trim(),
        required: true,
        confirmLabel: tr('docx.index.markEntry'),
      })
      if (!main) return
      const [indexMain = main, indexSub] = main.split(':').map((part) => part.trim())
      editor.dispatchLegacyCommand({
        type: 'field.insert',
        at: selected.focus,
        field: 'indexEntry',
        indexMain,
        ...(indexSub ? { indexSub } : {}),
      })
    },

    linkDialogOpen,
    linkUrl,
    canInsertLink,
    linkUrlValid,
    openLinkDialog: () => (linkDialogOpen.value = true),
    addLink() {
      const range = selection()
      if (!range || !canInsertLink.value || !linkUrlValid.value) return
      editor.dispatchLegacyCommand({ type: 'link.add', range, url: linkUrl.value.trim() })
      linkDialogOpen.value = false
      linkUrl.value = ''
      editor.focusDocument()
    },

    bookmarkManagerOpen,
    bookmarks,
    async addBookmark() {
      const range = selection()
      const name = range && (await askBookmarkName('', tr('bookmarks.add')))
      if (name) editor.dispatchLegacyCommand({ type: 'bookmark.add', range, name })
    },
    async renameBookmark({ name }) {
      const newName = await askBookmarkName(name, tr('bookmarks.edit'))
      if (newName && newName !== name) editor.dispatchLegacyCommand({ type: 'bookmark.rename', name, newName })
    },
    async deleteBookmark({ name, dependencies: { length: count } }) {
      const isWanted = await dialogs.confirm(
        count ? tr('bookmarks.deleteImpact', { count }) : tr('bookmarks.deleteNoImpact'),
        { title: tr('bookmarks.deleteNamed', { name }), confirmLabel: tr('common.delete'), destructive: true },
      )
      if (isWanted) editor.dispatchLegacyCommand({ type: 'bookmark.delete', name })
    },

    captionDialogOpen,
    captionDraft,
    captionLabels,
    captionPreferences: computed(() => captionPreferences.value),
    saveCaptionPreferences(preferences) {
      captionPreferences.value = preferences
      writeCaptionPreferences(preferences)
    },
    openCaptionDialog() {
      const target = captionTarget()
      if (target === undefined) return
      const { label } = captionDraft.value
      const isTable = findBlock(editor.snapshot.value.document, target)?.type === 'table'
      captionDraft.value = {
        label: captionLabels.value.includes(label) ? label : builtInLabels()[isTable ? 2 : 1]!,
        text: '',
        position: isTable ? 'above' : 'below',
        excludeLabel: false,
      }
      captionDialogOpen.value = true
    },
    insertCaption() {
      const target = captionTarget()
      if (target === undefined) return
      const { label, text, position, excludeLabel } = captionDraft.value
      const { format, includeChapter, chapterLevel, separator } =
        captionPreferences.value.numbering[label] ?? USUAL_NUMBERING
      editor.dispatchLegacyCommand({
        type: 'caption.insert',
        target,
        label,
        position,
        ...splitCaptionText(text),
        ...(excludeLabel ? { excludeLabel } : {}),
        ...(format !== 'arabic' && { numberFormat: format }),
        ...(includeChapter && { chapterLevel, separator }),
      })
      captionDialogOpen.value = false
      editor.focusDocument()
    },

    crossReferenceOpen,
    crossReferenceDraft,
    crossReferenceTypes: computed(() => [
      ...['numberedItem', 'heading', 'bookmark', 'footnote', 'endnote'].map((value) => ({
        value,
        label: tr(`docx.crossReference.${value}`),
      })),
      ...captionLabels.value.map((label) => ({ value: `caption:${label}`, label })),
    ]),
    crossReferenceTargets: computed(() => {
      const { type, search } = crossReferenceDraft.value
      const query = search.trim().toLocaleLowerCase()
      return targets.value.filter(
        (target) =>
          typeOf(target) === type &&
          !target.bookmarkName?.startsWith('_') &&
          (!query || target.label.toLocaleLowerCase().includes(query)),
      )
    }),
    openCrossReferenceDialog() {
      if (!selection() || !findParagraph(editor.snapshot.value.document, selection()!.focus.blockId)) return
      const hasHeadings = targets.value.some(({ type }) => type === 'heading')
      if (!hasHeadings && targets.value[0]) {
        const type = typeOf(targets.value[0])
        crossReferenceDraft.value = {
          ...crossReferenceDraft.value,
          type,
          insertAs: INSERT_AS[type.split(':')[0]!]![0]!,
        }
      }
      crossReferenceDraft.value = { ...crossReferenceDraft.value, targetId: '', search: '' }
      crossReferenceOpen.value = true
    },
    insertCrossReference() {
      const at = selection()?.focus
      const { targetId, insertAs, hyperlink } = crossReferenceDraft.value
      const target = targets.value.find(({ id }) => id === targetId)
      if (!at || !target) return
      editor.dispatchLegacyCommand({
        type: 'reference.insert',
        at,
        targetType: target.targetType,
        targetId: target.targetId,
        insertAs,
        hyperlink,
      })
      crossReferenceOpen.value = false
      editor.focusDocument()
    },
  }
}
