import { textWith } from '@/text/search'
import { computed, ref, type ComputedRef, type Ref } from 'vue'
import {
  type BookmarkListing,
  collectBookmarkTargets,
  findParagraph,
  linkAt,
  type LinkHere,
  paragraphText,
  selectionText,
  type TextRange,
} from '@/word/model'
import { writtenAddress } from '@/ui/tools'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'
import { wordAtOffset } from '../review/comments'

/** Links, and the named places that they lead to. */
export interface DocxBookmarks {
  readonly linkDialogOpen: Ref<boolean>
  readonly linkUrl: Ref<string>
  /** What a link at the caret will say; its address if nothing else is typed. */
  readonly linkText: Ref<string>
  /** The link with the caret, or around the selected text. */
  readonly linkHere: ComputedRef<LinkHere | undefined>
  /** Words of one paragraph are selected, or the caret stands between some. */
  readonly canInsertLink: ComputedRef<boolean>
  /** Nothing is selected that could become a link. */
  readonly linkNeedsText: ComputedRef<boolean>
  readonly linkUrlValid: ComputedRef<boolean>
  openLinkDialog(): void
  /** Links the selected text, writes a link at the caret, or leads the link there to another place. */
  addLink(): void
  followLink(): void

  readonly bookmarkManagerOpen: Ref<boolean>
  /** None while a document is loading. */
  readonly bookmarks: ComputedRef<readonly BookmarkListing[]>
  /** Text is selected that can get a name. */
  readonly canAddBookmark: ComputedRef<boolean>
  /** Answers the name. */
  addBookmark(): Promise<string | undefined>
  /** Answers the new name. */
  renameBookmark(bookmark: BookmarkListing): Promise<string | undefined>
  deleteBookmark(bookmark: BookmarkListing): Promise<void>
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

/** "example.com" means a page, "a@b.c" somebody. */
function fullAddress(text: string): string {
  const typed = text.trim()
  if (!/^[^\s:#]+\.[^\s:]+$/.test(typed)) return typed
  return /^[^/@]+@[^/@]+$/.test(typed) ? `mailto:${typed}` : `https://${typed}`
}

/** Letters first, then letters, digits and underscores; what other programs accept. */
export const isBookmarkName = (name: string) => /^[\p{L}_][\p{L}\p{N}_]{0,39}$/u.test(name)

export interface BookmarkView {
  readonly search: string
  readonly filter: 'all' | 'editable' | 'imported'
  readonly sort: 'document' | 'name'
}

export function filterBookmarks(
  bookmarks: readonly BookmarkListing[],
  { search, filter, sort }: BookmarkView,
): readonly BookmarkListing[] {
  const isFound = textWith(search)
  const byName = (a: BookmarkListing, b: BookmarkListing) => a.name.localeCompare(b.name)
  return bookmarks
    .filter(({ readOnly }) => filter === 'all' || readOnly === (filter === 'imported'))
    .filter(({ name, label }) => [name, label].some(isFound))
    .sort((a, b) => (sort === 'name' ? byName(a, b) : a.order - b.order || byName(a, b)))
}

/** Links are made in the `target`, which is the note or text box that is typed in, or the document. */
export function useDocxBookmarks(
  editor: DocxEditorController,
  target: Pick<DocxEditorController, 'snapshot' | 'applyChanges'>,
): DocxBookmarks {
  const { tr, dialogs } = editor
  const selection = () => editor.snapshot.value.selection
  const linkDialogOpen = ref(false)
  const linkUrl = ref('')
  const linkText = ref('')
  const bookmarkManagerOpen = ref(false)
  const linkHere = computed(() => {
    const { document, selection: selected } = target.snapshot.value
    return selected ? linkAt(document, selected) : undefined
  })
  const canInsertLink = computed(() => {
    const { selection: selected } = target.snapshot.value
    if (!selected || selected.anchor.blockId !== selected.focus.blockId) return false
    return !isCollapsed(selected) || (selected.kind ?? 'text') === 'text' || linkHere.value !== undefined
  })
  const linkNeedsText = computed(() => {
    const { selection: selected } = target.snapshot.value
    return !!selected && isCollapsed(selected) && linkHere.value === undefined
  })
  /** The word that the caret stands in, not just beside. */
  function wordAround({ blockId, offset }: TextRange['focus']): TextRange | undefined {
    const paragraph = findParagraph(target.snapshot.value.document, blockId)
    const [start, end] = (paragraph && wordAtOffset(paragraphText(paragraph), offset)) ?? [offset, offset]
    if (start >= offset || end <= offset) return undefined
    return { anchor: { blockId, offset: start }, focus: { blockId, offset: end } }
  }
  const linkUrlValid = computed(() => isLinkTarget(fullAddress(linkUrl.value)))
  const bookmarks = computed(() => (editor.loading.value ? [] : collectBookmarkTargets(editor.analyzedDocument.value)))
  const canAddBookmark = computed(() => {
    const { selection: selected } = editor.snapshot.value
    return !editor.readonlySurface.value && !!selected && (selected.kind ?? 'text') === 'text'
  })

  const askName = async (value: string, title: string) => {
    const answer = await dialogs.prompt(tr('bookmarks.nameHint'), {
      title,
      value,
      required: true,
      confirmLabel: title,
      validate: (name) => {
        if (!isBookmarkName(name)) return tr('bookmarks.invalidName')
        const isTaken =
          name !== value && bookmarks.value.some((bookmark) => bookmark.name.toLowerCase() === name.toLowerCase())
        return isTaken && name.toLowerCase() !== value.toLowerCase() ? tr('bookmarks.nameTaken') : undefined
      },
    })
    return answer || undefined
  }

  return {
    linkDialogOpen,
    linkUrl,
    linkText,
    linkHere,
    canInsertLink,
    linkNeedsText,
    linkUrlValid,
    openLinkDialog() {
      const { selection: selected } = target.snapshot.value
      const word = selected && linkNeedsText.value ? wordAround(selected.focus) : undefined
      if (word) target.applyChanges([{ type: 'selection.set', selection: word }])
      const words = selected && !linkNeedsText.value ? selectionText(target.snapshot.value.document, selected) : ''
      linkUrl.value = linkHere.value?.target ?? writtenAddress(words)
      linkText.value = ''
      linkDialogOpen.value = true
    },
    followLink() {
      const url = fullAddress(linkUrl.value)
      if (!isLinkTarget(url)) return
      linkDialogOpen.value = false
      if (url.startsWith('#')) void editor.revealNavigationBookmark(url.slice(1))
      else window.open(url, '_blank', 'noopener,noreferrer')
    },
    addLink() {
      const { selection: selected } = target.snapshot.value
      if (!selected || !canInsertLink.value || !linkUrlValid.value) return
      const url = fullAddress(linkUrl.value)
      const { linkId } = linkHere.value ?? {}
      const { anchor, focus } = selected
      const text = linkNeedsText.value ? linkText.value.trim() || linkUrl.value.trim() : ''
      const end = { blockId: focus.blockId, offset: Math.max(anchor.offset, focus.offset) + text.length }
      const range = text ? { anchor, focus: end } : selected
      target.applyChanges([
        ...(text ? [{ type: 'text.insert', at: anchor, text } as const] : []),
        linkId === undefined ? { type: 'link.add', range, url } : { type: 'link.edit', linkId, url },
        // What is typed next comes behind the words, not in their place.
        { type: 'selection.set', selection: { anchor: end, focus: end } },
      ])
      linkDialogOpen.value = false
      linkUrl.value = ''
      editor.focusDocument()
    },

    bookmarkManagerOpen,
    bookmarks,
    canAddBookmark,
    async addBookmark() {
      const range = selection()
      const name = range && canAddBookmark.value ? await askName('', tr('bookmarks.add')) : undefined
      return name && editor.applyChange({ type: 'bookmark.add', range: range!, name }) ? name : undefined
    },
    async renameBookmark({ name }) {
      const newName = await askName(name, tr('bookmarks.edit'))
      if (!newName || newName === name) return undefined
      return editor.applyChange({ type: 'bookmark.rename', name, newName }) ? newName : undefined
    },
    async deleteBookmark({ name, dependencies: { length: count } }) {
      const isWanted = await dialogs.confirm(
        count ? tr('bookmarks.deleteImpact', { count }) : tr('bookmarks.deleteNoImpact'),
        { title: tr('bookmarks.deleteNamed', { name }), confirmLabel: tr('common.delete'), destructive: true },
      )
      if (isWanted) editor.applyChange({ type: 'bookmark.delete', name })
    },
  }
}
