/*
 * Keeps the view, the page layout and the visible marks as local state that starts from the props
 * and follows them when they change. The setters for page layout and marks also emit an update, so
 * that a parent can bind them; a chosen view stays local. View and layout setters report through
 * onLayoutChange after the new value is in place, so the callback can already read it. The
 * non-printing characters come from their own stored options, not from the props.
 */
import { ref, type Ref, watch } from 'vue'
import { type NonPrintingCharacters, readNonPrintingCharacters, setNonPrintingOption } from '@/word/render'
import type { DocxEditorEmit, DocxEditorProps } from '../editor-props'

export type DocxView = 'print' | 'web'
export type PageLayout = 'single' | 'multiple'

/** How the pages are shown, and which marks on them. */
export interface DocxViews {
  readonly localView: Ref<DocxView>
  readonly localPageLayout: Readonly<Ref<PageLayout>>
  readonly localShowBookmarks: Readonly<Ref<boolean>>
  readonly localShowLockMarks: Readonly<Ref<boolean>>
  readonly localShowContentControlAppearance: Readonly<Ref<boolean>>
  readonly localShowRuler: Ref<boolean>
  /** Reactive. The browser keeps it. */
  readonly nonPrinting: Readonly<NonPrintingCharacters>
  /** All of them, or none. */
  toggleNonPrinting(): void
  setNonPrinting(key: keyof NonPrintingCharacters, isOn: boolean): void
  setView(view: DocxView): void
  setPageLayout(layout: PageLayout): void
  setShowBookmarks(shown: boolean): void
  setShowLockMarks(shown: boolean): void
  setShowContentControlAppearance(shown: boolean): void
}

export function useDocxViews(
  props: Readonly<DocxEditorProps>,
  emit: DocxEditorEmit,
  {
    onLayoutChange,
    isReadonly,
  }: {
    /** Another view shows other pages; the same ones in rows stay where they are read. */
    readonly onLayoutChange: (isOtherView: boolean) => void
    readonly isReadonly: () => boolean
  },
): DocxViews {
  /** On a phone pages are for reading; text is written as wide as the screen, or it would be too small. */
  const asked = () => props.view ?? (props.layout === 'reading' ? undefined : props.layout)
  // The first answer wins: the view prop, then the layout prop unless it is 'reading', then the
  // ribbon. With neither prop set, a mobile ribbon gives 'web' while editing and 'print' when
  // readonly.
  const usualView = () => asked() ?? (props.ribbonMode === 'mobile' && !isReadonly() ? 'web' : 'print')
  const localView = ref<DocxView>(usualView())
  const localPageLayout = ref<PageLayout>(props.pageLayout ?? 'single')
  const localShowBookmarks = ref(props.showBookmarks === true)
  // Undefined means shown here and for the ruler, but hidden for bookmarks and lock marks. The
  // watchers below repeat the same tests, so a prop that is taken away falls back to the same
  // default.
  const localShowContentControlAppearance = ref(props.showContentControlAppearance !== false)
  const localShowLockMarks = ref(props.showLockMarks === true)
  const localShowRuler = ref(props.showRuler !== false)

  const nonPrinting = readNonPrintingCharacters()

  // Copies the result into the same object instead of replacing it, so whoever holds nonPrinting
  // sees the change.
  const setNonPrinting = (key: keyof NonPrintingCharacters, isOn: boolean) =>
    void Object.assign(nonPrinting, setNonPrintingOption(nonPrinting, key, isOn))

  function setView(view: DocxView) {
    localView.value = view
    onLayoutChange(true)
  }
  // Fires when the outcome changes, not each prop: with 'web' chosen by hand on a desktop, a view
  // prop going from undefined to 'print' leaves 'web', as the outcome was 'print' before.
  watch(usualView, setView)
  // An undefined layout keeps the present one; it does not return to 'single'.
  watch(
    () => props.pageLayout,
    (layout) => layout && (localPageLayout.value = layout),
  )
  watch(
    () => props.showBookmarks,
    (shown) => (localShowBookmarks.value = shown === true),
  )
  watch(
    () => props.showRuler,
    (shown) => (localShowRuler.value = shown !== false),
  )
  watch(
    () => props.showLockMarks,
    (shown) => (localShowLockMarks.value = shown === true),
  )
  watch(
    () => props.showContentControlAppearance,
    (shown) => (localShowContentControlAppearance.value = shown !== false),
  )

  return {
    localView,
    localPageLayout,
    localShowBookmarks,
    localShowLockMarks,
    localShowContentControlAppearance,
    localShowRuler,
    nonPrinting,
    toggleNonPrinting: () => setNonPrinting('all', !nonPrinting.all),
    setNonPrinting,
    setView,
    setPageLayout(layout) {
      // The layout that is already shown causes neither an event nor a new layout of the pages.
      if (layout === localPageLayout.value) return
      localPageLayout.value = layout
      emit('update:pageLayout', layout)
      onLayoutChange(false)
    },
    setShowBookmarks(shown) {
      localShowBookmarks.value = shown
      emit('update:showBookmarks', shown)
    },
    setShowLockMarks(shown) {
      localShowLockMarks.value = shown
      emit('update:showLockMarks', shown)
    },
    setShowContentControlAppearance(shown) {
      localShowContentControlAppearance.value = shown
      emit('update:showContentControlAppearance', shown)
    },
  }
}
