/*
 * Keeps the paragraph styles of a document in step with the styles pane, the ribbon gallery and
 * the style dialog. Lists, guide marks and gallery samples are computed from the editor's
 * snapshot, while the search text, the filter, the dialog's draft and the marked paragraphs live
 * in one shared state object. Changes go back as editor commands: through a confirming dispatch
 * when an existing style is changed or deleted, directly when a new one is made. A dialog has to
 * be opened before it is saved, since opening stores the draft that saving starts from.
 */
import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef } from 'vue'
import type { MenuItem } from '@/ui/menu'
import type { RibbonGalleryItem } from '@/ui/ribbon'
import { findParagraph, inlineLength, paragraphsOf, paragraphStyleId, type WordStyle } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import {
  leaveToStyle,
  newStyleId,
  orderStyles,
  styleDraftOf,
  styleFromSelection,
  styleLikeSelection,
  styleOfDraft,
  stylePreview,
  withoutInherited,
} from './style-definition'
import { shownStyleName } from './style-names'
import { createStyleState, type DocxStyleState, type StyleDraft } from './style-state'

/** The paragraph styles of the document: to apply, choose by, change and make. */
export interface DocxStyles {
  readonly state: DocxStyleState
  /**
   * These are copies with the name shown in the current language, so a stored style has to be
   * looked up by id before it is written back.
   */
  readonly orderedStyleDefinitions: ComputedRef<readonly WordStyle[]>
  readonly quickStyleDefinitions: ComputedRef<readonly WordStyle[]>
  /** What search and filter of the pane leave. */
  readonly filteredStyles: ComputedRef<readonly WordStyle[]>
  /** The style of the selected paragraphs; "Normal" when there are none, empty when they have several. */
  readonly selectedStyleId: ComputedRef<string>
  /**
   * Both guide maps are empty while the guides are hidden, and hold only styles that some
   * paragraph uses.
   */
  readonly styleGuideNumbers: ComputedRef<ReadonlyMap<string, number>>
  readonly styleGuideColors: ComputedRef<ReadonlyMap<string, string>>
  readonly galleryItems: ComputedRef<readonly RibbonGalleryItem[]>
  styleActionItems(style: WordStyle): readonly MenuItem[]
  runStyleAction(style: WordStyle, action: string): void
  applyStyle(style: WordStyle): void
  /** Without a style: for a new one that looks as the selected text. */
  openStyleDialog(style?: WordStyle): void
  saveStyleDialog(): Promise<void>
  styleSummary(style: WordStyle): string
}

/**
 * Given out by position and started over at the end: with these sixteen, the style at index 16
 * gets the first colour again, though its number is 17.
 */
const GUIDE_COLORS = [
  '#0067b8',
  '#5c2d91',
  '#006b5f',
  '#a4262c',
  '#8e4a00',
  '#4f6b00',
  '#881798',
  '#3949ab',
  '#00695c',
  '#ad1457',
  '#5d4037',
  '#455a64',
  '#6a1b9a',
  '#1565c0',
  '#2e7d32',
  '#9a3412',
]

export function useDocxStyles(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'analyzedDocument'
    | 'selectionFormat'
    | 'readonlySurface'
    | 'applyChange'
    | 'dispatchConfirmingUnmarked'
    | 'applyParagraphFormat'
    | 'applyParagraphStyle'
    | 'setEditorSelection'
    | 'i18n'
    | 'tr'
  >,
): DocxStyles {
  const { tr } = editor
  const state = createStyleState()
  // The draft as it was when the dialog opened, kept outside the reactive state so that saving can
  // hand it to styleOfDraft beside the edited one.
  let openedDraft: StyleDraft = state.styleDraft.value
  /** Typing doesn't change it, so the galleries aren't made anew for every letter. */
  const styles = computed(() => editor.snapshot.value.document.styles)
  const orderedStyleDefinitions = computed(() => {
    const { locale } = editor.i18n.value
    return orderStyles(styles.value.map((style) => ({ ...style, name: shownStyleName(style.name, locale) })))
  })
  /** Files of some programs recommend no style at all: then none is better than another. */
  const quickStyleDefinitions = computed(() => {
    const { value: all } = orderedStyleDefinitions
    const quick = all.filter(({ quickStyle }) => quickStyle !== false)
    return quick.length > 0 ? quick : all
  })
  // A selection without one common style gives the empty string, which matches no entry in the
  // lists; "Normal" stands in only while nothing is selected.
  const selectedStyleId = computed(
    () => editor.selectionFormat.value.styleId ?? (editor.snapshot.value.selection ? '' : 'Normal'),
  )
  // paragraphStyleId is asked instead of the paragraph's own field, so the same rule decides here
  // and in selectAllWithStyle which style a paragraph has.
  const usedStyleIds = computed(() => {
    const { value: document } = editor.analyzedDocument
    return new Set(paragraphsOf(document).map((paragraph) => paragraphStyleId(paragraph, document.styles)))
  })
  // Indexes are given after the unused styles are left out, so numbers have no gaps: if the first
  // and third stored styles are in use, they become 1 and 2.
  const guides = computed(() => {
    if (!state.showStyleGuides.value) return []
    return styles.value.filter(({ id }) => usedStyleIds.value.has(id)).map(({ id }, index) => [id, index] as const)
  })
  // An id that no style has is shown as it is, for example when a style is based on one that is
  // not in the document.
  const nameOf = (id: string) => orderedStyleDefinitions.value.find((style) => style.id === id)?.name ?? id
  const anchorBlock = () => editor.snapshot.value.selection?.anchor.blockId

  // The list of marked paragraphs from an earlier "select all" is emptied first, as it belongs to
  // that choice and not to the text that now gets the style.
  function applyStyle({ id }: WordStyle) {
    state.styleSelectionBlockIds.value = []
    editor.applyParagraphStyle(id)
  }

  // The editor's selection spans only the first paragraph found, from its start to its full
  // length; the ids of all of them go into the shared state. Without a match, both stay as they
  // were.
  function selectAllWithStyle({ id }: WordStyle) {
    const { document } = editor.snapshot.value
    const found = paragraphsOf(document).filter((one) => paragraphStyleId(one, document.styles) === id)
    const [first] = found
    if (!first) return
    editor.setEditorSelection({
      anchor: { blockId: first.id, offset: 0 },
      focus: { blockId: first.id, offset: inlineLength(first.children) },
    })
    state.styleSelectionBlockIds.value = found.map((paragraph) => paragraph.id)
  }

  function updateStyleFromSelection(style: WordStyle) {
    const { document } = editor.snapshot.value
    // The style passed in may carry a translated name from the lists. Starting from the stored one
    // keeps that name out of the document.
    const stored = document.styles.find(({ id }) => id === style.id) ?? style
    const next = styleLikeSelection(document, anchorBlock(), editor.selectionFormat.value, stored)
    if (!next) return
    const model = findParagraph(document, anchorBlock()!)
    // Only a paragraph that has this very style gives up formatting to it. One with another style
    // lends its looks and stays as it is.
    const follows = model && paragraphStyleId(model, document.styles) === style.id
    const own = follows ? leaveToStyle(model, next) : []
    // The style and the paragraph's own changes go in one dispatch, so they are confirmed or
    // turned down together.
    void editor.dispatchConfirmingUnmarked([{ type: 'style.set', style: next }, ...own])
  }

  async function deleteStyle({ id, builtIn }: WordStyle) {
    if (builtIn) return
    // Read before the deletion, because afterwards the selection may no longer report the deleted
    // id.
    const isSelected = selectedStyleId.value === id
    const isGone = await editor.dispatchConfirmingUnmarked({ type: 'style.delete', styleId: id })
    // Runs only when the deletion went through; otherwise turning it down would still reset the
    // selected paragraphs to "Normal".
    if (isGone && isSelected) editor.applyParagraphFormat({ styleId: 'Normal' })
  }

  function openStyleDialog(style?: WordStyle) {
    const newName = style ? undefined : tr('styles.newStyleDefaultName')
    state.styleDialogTarget.value = style
    // Both names get the same draft here, which makes it the starting point for the comparison on
    // saving. The default name is passed only for a new style.
    state.styleDraft.value = openedDraft = styleDraftOf(styles.value, style, editor.selectionFormat.value, newName)
    state.styleDialogOpen.value = true
  }

  return {
    state,
    orderedStyleDefinitions,
    quickStyleDefinitions,
    selectedStyleId,
    filteredStyles: computed(() => {
      // Trimmed and in lower case, so that blanks alone count as no search. The id is searched
      // too, which finds a style whose shown name is translated.
      const query = state.styleSearchQuery.value.trim().toLocaleLowerCase()
      const filter = state.styleFilter.value
      // The filter "in-use" starts from the full list, so a style that is used but not recommended
      // still appears.
      const { value: styles } = filter === 'recommended' ? quickStyleDefinitions : orderedStyleDefinitions
      return styles.filter(
        ({ id, name }) =>
          (filter !== 'in-use' || usedStyleIds.value.has(id)) &&
          (!query || name.toLocaleLowerCase().includes(query) || id.toLocaleLowerCase().includes(query)),
      )
    }),
    styleGuideNumbers: computed(() => new Map(guides.value.map(([id, index]) => [id, index + 1]))),
    styleGuideColors: computed(
      () => new Map(guides.value.map(([id, index]) => [id, GUIDE_COLORS[index % GUIDE_COLORS.length]!])),
    ),
    galleryItems: computed(() =>
      quickStyleDefinitions.value.map((style) => {
        const previewStyle = stylePreview(styles.value, style, 17)
        // A style without a colour of its own takes the text colour of the interface, which keeps
        // its sample readable when the theme changes.
        const color = (previewStyle.color as string | undefined) ?? 'var(--qrn-kit-ui-text)'
        return {
          id: style.id,
          label: style.name,
          background: 'var(--qrn-kit-ui-surface)',
          surface: 'var(--qrn-kit-ui-surface-muted)',
          accent: color,
          foreground: color,
          previewText: 'AaBbCcDdEe',
          previewStyle,
        }
      }),
    ),
    // "Update" needs a selection to take the looks from, and built-in styles can't be deleted;
    // deleteStyle checks the latter again for itself.
    styleActionItems: ({ builtIn }) => [
      { id: 'select-all', label: tr('styles.selectAll') },
      { id: 'modify', label: tr('styles.modifyStyle'), separatorBefore: true },
      { id: 'update', label: tr('styles.updateFromSelection'), disabled: !editor.snapshot.value.selection },
      { id: 'delete', label: tr('common.delete'), disabled: builtIn === true, danger: builtIn !== true },
    ],
    // The action is the id of a menu item from styleActionItems. An unknown id does nothing.
    runStyleAction(style, action) {
      if (action === 'select-all') selectAllWithStyle(style)
      else if (action === 'modify') openStyleDialog(style)
      else if (action === 'update') updateStyleFromSelection(style)
      else if (action === 'delete') void deleteStyle(style)
    },
    applyStyle,
    openStyleDialog,
    // Closes the dialog only once the style is written. An empty name, or a change that was not
    // confirmed, leaves it open with the draft untouched.
    async saveStyleDialog() {
      const { value: draft } = state.styleDraft
      const { value: target } = state.styleDialogTarget
      const name = draft.name.trim()
      if (!name) return
      const { document } = editor.snapshot.value
      // Undefined for a new style, and also when the style was deleted while its dialog was open:
      // then the draft is saved as a new one.
      const stored = target && document.styles.find(({ id }) => id === target.id)
      const made = { id: newStyleId(document.styles, name), name }
      const base = stored ?? styleFromSelection(document, anchorBlock(), editor.selectionFormat.value, made)
      const style = styleOfDraft(base, draft, openedDraft)
      // A new style changes no text; only its use does.
      if (!stored) {
        // The style has to be in the document before the next call gives its id to the selected
        // paragraphs.
        editor.applyChange({ type: 'style.set', style: withoutInherited(document.styles, style) })
        editor.applyParagraphFormat({ styleId: style.id })
      } else if (!(await editor.dispatchConfirmingUnmarked({ type: 'style.set', style }))) return
      state.styleDialogOpen.value = false
    },
    // Parts the style doesn't set itself are dropped before joining, so a style with only a size
    // of 12 reads as its base, then "12 pt".
    styleSummary(style) {
      const { textFormat = {}, paragraphFormat = {} } = style
      return [
        style.basedOn
          ? tr('docx.styles.basedOnSummary', { style: nameOf(style.basedOn) })
          : tr('docx.styles.noBaseStyle'),
        textFormat.fontFamily,
        textFormat.fontSizePt && `${textFormat.fontSizePt} pt`,
        paragraphFormat.alignment && tr(`docx.alignment.${paragraphFormat.alignment as TextIn<'docx.alignment'>}`),
      ]
        .filter(Boolean)
        .join(' · ')
    },
  }
}
