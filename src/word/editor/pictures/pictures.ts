import { computed, ref, type ComputedRef, type Ref, watch } from 'vue'
import { type DocxCommand, findInlineNode, type PictureNode, type WordPosition } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

type PictureFormat = DocxCommand<'picture.format'>['format']

/** What the file chooser for pictures offers. */
export const PICTURE_TYPES = 'image/png,image/jpeg,image/gif,image/webp'

export interface DocxPictures {
  readonly selectedPicture: ComputedRef<PictureNode | undefined>
  /** The picture that shows handles for cropping. */
  readonly cropPictureId: Ref<string | null>
  /** One after the other, at the selection unless a place is given. */
  insertPictures(files: readonly Blob[], at?: WordPosition): Promise<void>
  replaceSelectedPicture(file: Blob, keepsAltText?: boolean): Promise<void>
  formatSelectedPictures(format: PictureFormat): void
  rotateSelectedPictures(degrees: number): void
  deleteSelectedPictures(): void
  toggleSelectedPictureCrop(): void
  resetSelectedPictureCrop(): void
}

const DEFAULT_SIZE = { width: 240, height: 150 }

export function useDocxPictures(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'controller'
    | 'reportFailure'
    | 'dispatchLegacyCommand'
    | 'dispatchLegacyCommands'
    | 'captureDocumentOperation'
  >,
): DocxPictures {
  const cropPictureId = ref<string | null>(null)
  const selectedPictures = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (selection?.kind !== 'object') return []
    return (selection.objectIds ?? []).flatMap((id) => {
      const node = findInlineNode(document, id)?.node
      return node?.type === 'inlinePicture' ? [node] : []
    })
  })
  const selectedPicture = computed(() => selectedPictures.value[0])
  watch(selectedPicture, (picture) => {
    if (cropPictureId.value !== picture?.id) cropPictureId.value = null
  })

  const writeEach = (make: (picture: PictureNode) => DocxCommand) => {
    const commands = selectedPictures.value.map(make)
    if (commands.length) editor.dispatchLegacyCommands(commands, { source: 'user' })
  }
  const nameOf = (file: Blob) => (file instanceof File && file.name ? { fileName: file.name } : {})

  async function insertPictures(files: readonly Blob[], at = editor.snapshot.value.selection?.anchor) {
    const isCurrent = editor.captureDocumentOperation()
    let place = at
    try {
      for (const file of files) {
        if (!place) return
        const asset = await editor.controller.registerMediaAsset(file, nameOf(file))
        if (!isCurrent()) return
        const result = editor.dispatchLegacyCommand(
          { type: 'picture.insert', at: place, assetId: asset.id, format: { altText: '' } },
          { source: 'user' },
        )
        if (!result) return
        place = result.afterSelection?.focus ?? place
      }
    } catch (reason) {
      if (isCurrent()) editor.reportFailure(reason)
    }
  }

  return {
    selectedPicture,
    cropPictureId,
    insertPictures,
    async replaceSelectedPicture(file, keepsAltText = false) {
      const { value: picture } = selectedPicture
      if (!picture) return
      const isCurrent = editor.captureDocumentOperation()
      try {
        const asset = await editor.controller.registerMediaAsset(file, nameOf(file))
        if (!isCurrent()) return
        const altText = keepsAltText ? (picture.altText ?? '') : ''
        editor.dispatchLegacyCommand({ type: 'picture.replace', pictureId: picture.id, assetId: asset.id, altText })
      } catch (reason) {
        if (isCurrent()) editor.reportFailure(reason)
      }
    },
    formatSelectedPictures: (format) => writeEach(({ id }) => ({ type: 'picture.format', pictureId: id, format })),
    rotateSelectedPictures: (degrees) =>
      writeEach(({ id, rotation = 0 }) => ({
        type: 'picture.format',
        pictureId: id,
        format: { rotation: (((rotation + degrees) % 360) + 360) % 360 },
      })),
    deleteSelectedPictures: () => writeEach(({ id }) => ({ type: 'picture.delete', pictureId: id })),
    toggleSelectedPictureCrop() {
      const id = selectedPicture.value?.id ?? null
      cropPictureId.value = cropPictureId.value === id ? null : id
    },
    /** The hidden parts come back at the scale of those in sight. */
    resetSelectedPictureCrop: () =>
      writeEach(({ id, crop = {}, widthPx = DEFAULT_SIZE.width, heightPx = DEFAULT_SIZE.height }) => ({
        type: 'picture.format',
        pictureId: id,
        format: {
          crop: { left: 0, top: 0, right: 0, bottom: 0 },
          widthPx: widthPx / Math.max(0.02, 1 - (crop.left ?? 0) - (crop.right ?? 0)),
          heightPx: heightPx / Math.max(0.02, 1 - (crop.top ?? 0) - (crop.bottom ?? 0)),
        },
      })),
  }
}
