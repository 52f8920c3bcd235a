import { computed, shallowRef, type Ref } from 'vue'
import { defaultImageState, imageStateKey, normalizeImageState, type ImageEditState } from '../model'

/** What one step of the history holds: the state and the changed texts of a vector picture. */
export interface ImageSnapshot {
  readonly image: ImageEditState
  readonly texts: ReadonlyMap<string, string>
}

export interface EditHistoryOptions {
  readonly isReadonly: () => boolean
  readonly texts: Readonly<Ref<ReadonlyMap<string, string>>>
  /** Brings a step back on screen. */
  restore(from: ImageSnapshot, to: ImageSnapshot): void
  notify(): void
}

export const snapshotKey = ({ image, texts }: ImageSnapshot): string =>
  `${imageStateKey(image)}\n${JSON.stringify([...texts].sort(([first], [second]) => (first < second ? -1 : 1)))}`

/** All steps since the picture was opened, without a limit: each holds a few numbers. */
export function useEditHistory({ isReadonly, texts, restore, notify }: EditHistoryOptions) {
  const working = shallowRef<ImageEditState>(defaultImageState())
  const steps = shallowRef<readonly ImageSnapshot[]>([{ image: working.value, texts: new Map() }])
  const index = shallowRef(0)
  const revision = shallowRef(0)
  const savedKey = shallowRef('')
  const current = computed((): ImageSnapshot => ({ image: working.value, texts: texts.value }))

  /** What the last step changed, and when. */
  let last: { readonly index: number; readonly change: string; readonly time: number } | undefined
  /** Of a `change` that goes on within a second, such as a slider's by keys, all is one step. */
  function commit(state: ImageEditState = working.value, change = '') {
    if (isReadonly()) return
    working.value = normalizeImageState(state)
    const next = current.value
    if (snapshotKey(next) === snapshotKey(steps.value[index.value]!)) return
    const time = Date.now()
    const goesOn = change !== '' && last?.change === change && last.index === index.value && time - last.time < 1000
    const before = steps.value.slice(0, goesOn ? index.value : index.value + 1)
    // A slider may come back to where it was.
    steps.value = snapshotKey(next) === snapshotKey(before.at(-1)!) ? before : [...before, next]
    index.value = steps.value.length - 1
    last = { index: index.value, change, time }
    revision.value++
    notify()
  }

  const canUndo = computed(() => index.value > 0)
  const canRedo = computed(() => index.value < steps.value.length - 1)
  function step(by: 1 | -1): boolean {
    if (isReadonly() || !(by > 0 ? canRedo.value : canUndo.value)) return false
    const from = current.value
    last = undefined
    index.value += by
    const to = steps.value[index.value]!
    working.value = to.image
    restore(from, to)
    revision.value++
    notify()
    return true
  }

  return {
    working,
    revision,
    savedKey,
    current,
    canUndo,
    canRedo,
    commit,
    dirty: computed(() => snapshotKey(current.value) !== savedKey.value),
    undo: () => step(-1),
    redo: () => step(1),
    restart({ isSaved }: { readonly isSaved: boolean }) {
      steps.value = [current.value]
      index.value = 0
      last = undefined
      savedKey.value = isSaved ? snapshotKey(current.value) : ''
      notify()
    },
  }
}

export type EditHistory = ReturnType<typeof useEditHistory>
