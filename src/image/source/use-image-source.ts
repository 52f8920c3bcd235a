/*
 * Holds the picture of an editor or viewer as reactive state, with the parsed session for vector
 * pictures. load fills that state through loadImageSource and reports to onLoaded or onError,
 * while refresh draws a vector picture again and replaces only what is shown. Both count up the
 * same number, so a slow drawing can't cover a newer one. Changing texts only changes the session;
 * a refresh has to follow before it is seen. The owner calls dispose at the end, since the shown
 * address is freed there.
 */
import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { createEditorTaskScope } from '@/core/artifacts'
import type { EditorI18nHolder, TextIn } from '@/ui/base'
import type { ImageSize } from '../model'
import {
  metafilePreviewDpi,
  renderMetafilePreview,
  setMetafileTextRun,
  setMetafileTexts,
  type MetafileSession,
} from '../vector/session'
import { type LoadedImage, loadImageSource, type ImageSource } from './load-image'

export interface ImageSourceOptions {
  readonly fileName: () => string
  readonly zoom: Readonly<Ref<number>>
  readonly i18n: EditorI18nHolder
  /** Which text says that a file is of no kind that can be shown here. */
  readonly unsupportedKey: 'unsupportedSource' | 'unsupportedViewSource'
  /**
   * Called once the state is filled and loading is false, so it may read the new picture.
   */
  onLoaded(loaded: LoadedImage): void
  onError(error: unknown): void
}

/** The picture of an editor or viewer: loading it, and showing it through an address that is freed in time. */
export function useImageSource({ fileName, zoom, i18n, unsupportedKey, onLoaded, onError }: ImageSourceOptions) {
  const loading = ref(true)
  const error = shallowRef<unknown>()
  /** What is shown, and what pixel work starts from. */
  const shownBlob = shallowRef<Blob>()
  const shownUrl = ref('')
  // One pixel each way until a picture is loaded, so that a zoom worked out from it never divides
  // by zero.
  const size = shallowRef<ImageSize>({ width: 1, height: 1 })
  const chosenName = ref<string>()
  /** The bytes as they were loaded. */
  const originalBlob = shallowRef<Blob>()
  const session = shallowRef<MetafileSession>()
  const isAnimation = ref(false)
  const editedTextId = ref<string>()
  const name = computed(() => chosenName.value ?? fileName())
  // Whoever renames the document names its next file, too.
  watch(fileName, () => (chosenName.value = undefined))
  const isVector = computed(() => !!session.value)
  // Moves in steps, so most zooming draws nothing anew: 110 and 190 percent both give 600.
  const previewDpi = computed(() => metafilePreviewDpi(zoom.value))
  const tasks = createEditorTaskScope()
  let isDisposed = false
  let refreshes = 0

  // Without a new size the old one stays: a finer drawing of a vector picture has more pixels but
  // takes the same room.
  function show(blob: Blob, newSize?: ImageSize) {
    // An address made after dispose would never be freed.
    if (isDisposed) return
    if (shownUrl.value) URL.revokeObjectURL(shownUrl.value)
    shownBlob.value = blob
    shownUrl.value = URL.createObjectURL(blob)
    if (newSize) {
      const side = (length: number) => Math.max(1, Math.round(length))
      size.value = { width: side(newSize.width), height: side(newSize.height) }
    }
  }

  async function load(source: ImageSource | undefined) {
    if (isDisposed) return
    const signal = tasks.begin()
    // Drawings of the picture before, still under way, are outdated from here on.
    refreshes++
    loading.value = true
    error.value = undefined
    if (source instanceof File) chosenName.value = source.name
    const text = (key: TextIn<'imageEditor'>) => i18n.value.t(`imageEditor.${key}`)
    try {
      const loaded = await loadImageSource(source, {
        fileName: name.value,
        signal,
        dpi: previewDpi.value,
        texts: {
          noSource: text('noSource'),
          decodeFailed: text('decodeFailed'),
          unsupportedSource: text(unsupportedKey),
        },
      })
      // An aborted load changes nothing more, whether it ended well or, as below, with an error.
      if (signal.aborted) return
      // Undefined for pixel pictures, which also turns isVector off.
      session.value = loaded.session
      isAnimation.value = !!loaded.isAnimation
      editedTextId.value = undefined
      originalBlob.value = loaded.blob
      show(loaded.preview, loaded.size)
      loading.value = false
      onLoaded(loaded)
    } catch (failure) {
      if (signal.aborted) return
      error.value = failure
      loading.value = false
      onError(failure)
    }
  }

  /** Draws a vector picture anew. What a newer drawing has overtaken is dropped. */
  async function refresh() {
    const shown = session.value
    if (!shown) return
    const refreshing = ++refreshes
    const blob = await renderMetafilePreview(shown, previewDpi.value, editedTextId.value)
    // A text changed in the meantime has made another session record, so this drawing is dropped
    // as well.
    if (refreshing === refreshes && session.value === shown) show(blob)
  }
  watch(previewDpi, () => void refresh().catch(onError))

  return {
    loading,
    error,
    shownBlob,
    shownUrl,
    size,
    name,
    originalBlob,
    session,
    isAnimation,
    isVector,
    previewDpi,
    editedTextId,
    load,
    show,
    refresh,
    changedTexts: computed(
      () =>
        new Map(
          session.value?.textRuns
            .filter((run) => run.text !== run.sourceText)
            .map((run) => [run.id, run.text] as const),
        ),
    ),
    // The text with this id is left out of the drawing while it is edited; undefined brings it
    // back.
    async editText(id: string | undefined) {
      editedTextId.value = id
      await refresh()
    },
    setText(id: string, text: string) {
      if (session.value) session.value = setMetafileTextRun(session.value, id, text)
    },
    restoreTexts(texts: ReadonlyMap<string, string>) {
      const current = session.value
      if (!current) return
      // Texts that the map doesn't name go back to what the file said, so the result doesn't
      // depend on earlier changes.
      const all = current.textRuns.map((run) => [run.id, texts.get(run.id) ?? run.sourceText] as const)
      session.value = setMetafileTexts(current, new Map(all))
    },
    // From here on the picture is no vector picture, and drawings still under way fail the session
    // check in refresh. The name follows: "plan.emf" becomes "plan.png", and a bare ".emf" becomes
    // "Image.png". originalBlob keeps the loaded bytes.
    becomePixels(blob: Blob, pixelSize: ImageSize) {
      session.value = undefined
      editedTextId.value = undefined
      chosenName.value = `${name.value.trim().replace(/\.[^./\\]*$/, '') || 'Image'}.png`
      show(blob, pixelSize)
    },
    dispose() {
      isDisposed = true
      // Keeps a drawing that is still under way from being shown.
      refreshes++
      tasks.dispose()
      if (shownUrl.value) URL.revokeObjectURL(shownUrl.value)
    },
  }
}

export type ImageSourceController = ReturnType<typeof useImageSource>
