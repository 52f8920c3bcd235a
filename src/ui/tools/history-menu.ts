/*
 * Turns the history of an editor into undo and redo buttons and leads a click on one back to that
 * history. useHistoryMenu asks the target inside computed values, and historyMenuItems builds the
 * items from the answers and the texts, so that they follow the target, the labels and the
 * read-only state. A selected item goes by its id to runHistoryMenuItem, which needs no Vue, just
 * like historyMenuItems.
 */
import { computed, toValue } from 'vue'
import type { MaybeRefOrGetter, Ref } from 'vue'
import { useEditorI18n } from '@/ui/base'
import type { HistoryMenu, QuickAccessItem } from '@/ui/shell'
import { toolTexts } from './texts'

/** What an editor can take back and do again. */
export interface HistoryTarget {
  canUndo(): boolean
  canRedo(): boolean
  undo(): unknown
  redo(): unknown
  /** Shared documents of some kinds keep no steps. */
  keepsNoSteps?(): boolean
}

export interface HistoryLabels {
  readonly undo: string
  readonly redo: string
  /** Tooltips; an empty text gives none. */
  readonly undoShortcut: string
  readonly redoShortcut: string
}

const englishLabels: HistoryLabels = {
  undo: 'Undo last action',
  redo: 'Redo last action',
  undoShortcut: 'Undo (Ctrl+Z)',
  redoShortcut: 'Redo (Ctrl+Y or Ctrl+Shift+Z)',
}

/** Undo and redo as buttons; none in a document that can't be changed. */
export function historyMenuItems(
  state: { readonly canUndo: boolean; readonly canRedo: boolean; readonly readonly?: boolean },
  labels: Partial<HistoryLabels> = {},
): QuickAccessItem[] {
  if (state.readonly === true) return []
  const texts = { ...englishLabels, ...labels }
  // An empty title spreads to nothing, so that the item has no title key at all.
  const item = (id: 'undo' | 'redo', title: string, isPossible: boolean): QuickAccessItem => ({
    id,
    label: texts[id],
    icon: id,
    ...(title && { title }),
    disabled: !isPossible,
  })
  return [item('undo', texts.undoShortcut, state.canUndo), item('redo', texts.redoShortcut, state.canRedo)]
}

export function runHistoryMenuItem({ id }: Pick<QuickAccessItem, 'id'>, target: HistoryTarget | null | undefined) {
  // Asks again before acting, since the history may have changed after the button was drawn. A
  // missing target or another id does nothing.
  if (id === 'undo' && target?.canUndo()) target.undo()
  else if (id === 'redo' && target?.canRedo()) target.redo()
}

export interface HistoryMenuOptions {
  readonly readonly?: MaybeRefOrGetter<boolean | undefined>
  /** Changes whenever the document does: the buttons are worked out anew. */
  readonly revision?: () => unknown
  readonly labels?: Partial<HistoryLabels> | (() => Partial<HistoryLabels>)
}

/** Undo and redo of an editor for the title bar's quick access. */
export function useHistoryMenu(
  target: Readonly<Ref<HistoryTarget | null | undefined>>,
  { readonly, revision, labels }: HistoryMenuOptions = {},
): HistoryMenu & { readonly canUndo: Readonly<Ref<boolean>>; readonly canRedo: Readonly<Ref<boolean>> } {
  const i18n = useEditorI18n(toolTexts)
  const possible = (ask: (history: HistoryTarget) => boolean) =>
    computed(() => {
      // The answers of the target needn't be reactive. Reading the revision here ties the computed
      // value to it; without that, a button could keep its old state after an edit.
      revision?.()
      return !toValue(readonly) && !!target.value && ask(target.value)
    })
  const canUndo = possible((history) => history.canUndo())
  const canRedo = possible((history) => history.canRedo())
  // Given labels come last and win key by key over the translated ones. A target that keeps no
  // steps gets the same tooltip for both buttons.
  const texts = (): HistoryLabels => ({
    undo: i18n.value.t('history.undo'),
    redo: i18n.value.t('history.redo'),
    undoShortcut: i18n.value.t(target.value?.keepsNoSteps?.() ? 'history.shared' : 'history.undoShortcut'),
    redoShortcut: i18n.value.t(target.value?.keepsNoSteps?.() ? 'history.shared' : 'history.redoShortcut'),
    ...(typeof labels === 'function' ? labels() : labels),
  })
  return {
    canUndo,
    canRedo,
    items: computed(() =>
      historyMenuItems(
        { canUndo: canUndo.value, canRedo: canRedo.value, readonly: toValue(readonly) === true },
        texts(),
      ),
    ),
    select(item) {
      if (!toValue(readonly)) runHistoryMenuItem(item, target.value)
    },
  }
}
