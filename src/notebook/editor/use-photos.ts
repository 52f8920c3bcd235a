import { ref, shallowRef, watch } from 'vue'
import { type Box, checkPage, type ImageElement, newNotebookId, NOTEBOOK_LIMITS } from '../model'
import { type LoadedPicture, loadPictureFile, PictureFailure } from './load-picture-file'
import { addToPage } from './page-commands'
import type { OpenNotebook } from './use-notebook'

interface PhotoSettings {
  isReadonly(): boolean
  decodeImage(): ((file: Blob) => Promise<Blob | undefined>) | undefined
  /** The part of the page that a new picture may fill. */
  frame(): Box
  whileBusy(work: () => Promise<unknown>): Promise<void>
  /** A picture waits to be placed. */
  offer(): void
  /** A picture stands on the page, where the lasso moves it, or behind it, to be written on. */
  placed(next: 'lasso' | 'pen'): void
  refuseHidden(): void
}

/** Pictures on pages and behind them. */
export function usePhotos({ notebook, page, selected, commitPage }: OpenNotebook, settings: PhotoSettings) {
  const pending = shallowRef<LoadedPicture & { readonly pageId: string }>()
  const target = ref('content')
  /** Whether the photo behind the page is being placed. */
  const isAdjusting = ref(false)
  // Undone, or on another page.
  watch(
    () => page.value?.background !== undefined,
    (isThere) => isThere || (isAdjusting.value = false),
  )

  function choosePhotoFile(file?: Blob | Promise<Blob>) {
    const pageId = page.value?.id
    if (!file || !pageId || settings.isReadonly()) return
    void settings.whileBusy(async () => {
      const picture = await loadPictureFile(await file, settings.decodeImage())
      // Somebody has gone on to another page meanwhile.
      if (settings.isReadonly() || page.value?.id !== pageId) return
      pending.value = { ...picture, pageId }
      target.value = 'content'
      settings.offer()
    })
  }

  /** Besides the picture itself, a record of it takes up some room. */
  function refuseWhenFull(src: string, replaced = '') {
    const size = notebook.value!.pages.reduce((sum, one) => sum + checkPage(one).bytes, 0)
    if (size + src.length + 512 - replaced.length > NOTEBOOK_LIMITS.bytes) throw new PictureFailure('notebookFull')
  }

  /** Held, as browsers clear away a field that nothing refers to, also while somebody still looks for the photo. */
  let field: HTMLInputElement | undefined

  return {
    pending,
    target,
    isAdjusting,
    choosePhotoFile,
    choose() {
      field = document.createElement('input')
      field.type = 'file'
      field.accept = 'image/*'
      field.addEventListener('change', () => choosePhotoFile(field?.files?.[0]))
      field.click()
    },
    /** Fills most of the page, or of what is in view of a board. */
    placePendingPhoto: () =>
      settings.whileBusy(async () => {
        const { value: picture } = pending
        const { value: current } = page
        if (!picture || picture.pageId !== current?.id) return
        pending.value = undefined
        const frame = settings.frame()
        const scale = Math.min((0.8 * frame.width) / picture.width, (0.8 * frame.height) / picture.height)
        const [width, height] = [picture.width * scale, picture.height * scale]
        const isBackground = target.value === 'background'
        refuseWhenFull(picture.src, isBackground ? current.background?.src : undefined)
        const image: ImageElement = {
          id: newNotebookId(),
          kind: 'image',
          src: picture.src,
          x: frame.x + (frame.width - width) / 2,
          y: frame.y + (frame.height - height) / 2,
          width,
          height,
          opacity: isBackground ? 0.35 : 1,
        }
        if (isBackground) {
          if (!commitPage((draft) => void (draft.background = image))) return
          settings.placed('pen')
          isAdjusting.value = true
        } else if (!current.layers.some(({ visible }) => visible)) settings.refuseHidden()
        else if (commitPage((draft) => addToPage(draft, image))) {
          settings.placed('lasso')
          selected.value = [image.id]
        }
      }),
    removeBackground: () => commitPage((draft) => void delete draft.background),
  }
}
