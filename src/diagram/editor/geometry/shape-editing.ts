/*
 * Keeps one draft of an outline open at a time and hands it to a callback on commit. Opening sets
 * the draft, a new history and that callback together; `change`, `undo` and `redo` then replace
 * the draft as a whole. For a shape of the page the callback turns the difference from the first
 * draft into actions for one `run`, while a master goes back to its caller.
 */
import { computed, type ComputedRef, ref, type ShallowRef, shallowRef } from 'vue'
import type { ShapePreset, VsdxShape } from '../../model'
import { onOutline } from '../commands/formats'
import { perEditor } from '../commands/per-editor'
import { DraftHistory } from './draft-history'
import {
  changesFrom,
  draftOf,
  draftOfShape,
  finishedDraft,
  fittedDraft,
  outlineOf,
  placeAfterFitting,
  type ShapeDraft,
} from './shape-draft'

/** The outline that is open for editing. Nothing reaches the drawing, or a stencil, before it is committed. */
export interface ShapeEditing {
  readonly draft: Readonly<ShallowRef<ShapeDraft | undefined>>
  readonly canUndo: ComputedRef<boolean>
  readonly canRedo: ComputedRef<boolean>
  /** A shape of the page. Locked shapes, and all in a drawing that is read, stay closed. */
  editShape(shape: VsdxShape): void
  /** A shape of a stencil; `keep` takes it when it is done. */
  editMaster(master: ShapePreset, keep: (master: ShapePreset) => void): void
  change(draft: ShapeDraft): void
  /** What happens until `release` is one step to undo. */
  hold(): void
  release(): void
  undo(): void
  redo(): void
  /** False when the shape still lacks a name. */
  commit(): boolean
  close(): void
}

export const shapeEditing: (editor: Parameters<Parameters<typeof perEditor>[0]>[0]) => ShapeEditing = perEditor(
  (editor): ShapeEditing => {
    // Shallow, so a draft has to be replaced to be noticed: writing into one in place updates
    // nothing.
    const draft = shallowRef<ShapeDraft>()
    // The history is a plain variable that Vue doesn't track. Whatever changes or replaces it has
    // to raise this count, or `canUndo` and `canRedo` go stale.
    const steps = ref(0)
    let history = new DraftHistory<ShapeDraft>()
    let keep: (done: ShapeDraft) => void = () => {}

    function open(next: ShapeDraft, then: typeof keep) {
      if (editor.isReadOnly.value) return
      history = new DraftHistory()
      steps.value++
      keep = then
      draft.value = next
    }
    function restore(next: ShapeDraft | undefined) {
      if (next) draft.value = next
      steps.value++
    }
    const state = computed(() => {
      void steps.value
      return { canUndo: history.canUndo, canRedo: history.canRedo }
    })

    return {
      draft,
      canUndo: computed(() => state.value.canUndo),
      canRedo: computed(() => state.value.canRedo),
      editShape(shape) {
        // Read on opening, so that the commit goes to the page of the shape even when another one
        // is shown by then.
        const pageId = editor.page.value?.id
        if (shape.locked || pageId === undefined) return
        const before = draftOfShape(shape)
        open(before, (done) => {
          const { draft: fitted, shift } = fittedDraft(done)
          // `fittedDraft` gives back the same object when the outline lies in its box, so identity
          // tells whether the position must be written too.
          const isFitted = fitted !== done
          // Also by identity: a new name alone keeps the geometry object, and then connection
          // points and lines stay untouched.
          const held = fitted.geometry === before.geometry ? undefined : onOutline(editor, [shape], outlineOf(fitted))
          const changes = {
            ...changesFrom(fitted, before),
            ...(isFitted && placeAfterFitting(shape, fitted, shift)),
            ...(held && { connectionPoints: held.pointsOf(shape) }),
          }
          if (Object.keys(changes).length) {
            editor.run([{ type: 'element.update', pageId, elementId: shape.id, changes }, ...(held?.lines ?? [])])
          }
        })
      },
      editMaster: (master, then) => open(draftOf(master), then),
      change(next) {
        // Has to come before the assignment, as the history takes the draft that is about to be
        // replaced. A draft must be open.
        history.note(draft.value!)
        draft.value = next
        steps.value++
      },
      hold: () => history.hold(),
      release: () => history.release(),
      undo: () => draft.value && restore(history.undo(draft.value)),
      redo: () => draft.value && restore(history.redo(draft.value)),
      commit() {
        // Nothing open gives false as well; a draft without a name stays open to be completed.
        const done = draft.value && finishedDraft(draft.value)
        if (!done) return false
        keep(done)
        draft.value = undefined
        return true
      },
      close: () => (draft.value = undefined),
    }
  },
)
