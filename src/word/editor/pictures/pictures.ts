/*
 * Puts pictures into the text and into drawings, and replaces, turns, crops and formats the
 * selected ones. A file is first registered as a media asset, readingPictures is awaited for the
 * result, and commands with the asset's id then change the document. The asynchronous methods take
 * a check from captureDocumentOperation before their first wait, and drop their remaining work or
 * their failure when it no longer holds. The selected pictures are derived from the editor's
 * snapshot, while cropPictureId and imagePickerBusy are states kept here.
 */
import { computed, ref, type ComputedRef, type Ref, watch } from 'vue'
import type { ReadingPictures } from '@/ui/document'
import type { OptimizedPicture } from '@/ui/tools'
import { isWrapped, turnedReach } from '@/word/layout'
import {
  type DocxCommand,
  findInlineNode,
  findParagraph,
  type InlineNode,
  inlineOffsetOf,
  type PictureNode,
  walkInlineNodes,
  type WordPosition,
} from '@/word/model'
import { survivingSelection } from '@/word/session'
import type { DocxEditorController } from '../editor-context'

type PictureFormat = DocxCommand<'picture.format'>['format']

/** What the file chooser for pictures offers. */
export const PICTURE_TYPES = 'image/png,image/jpeg,image/gif,image/webp,.heic,.heif'

export interface DocxPictures {
  readonly selectedPictures: ComputedRef<readonly PictureNode[]>
  /** The first of them. */
  readonly selectedPicture: ComputedRef<PictureNode | undefined>
  /** The picture that shows handles for cropping. */
  readonly cropPictureId: Ref<string | null>
  /** One after the other, at the selection unless a place is given. */
  /** `density`: their pixels for each one of the page. */
  insertPictures(files: readonly Blob[], at?: WordPosition, density?: number): Promise<void>
  replaceSelectedPicture(file: Blob): Promise<void>
  /** Files made from selected pictures, in one step. `isCut`: they lack already what the old picture's crop hides. */
  remakePictures(
    made: readonly { readonly picture: PictureNode; readonly file: Blob }[],
    isCut?: boolean,
  ): Promise<void>
  /** Smaller files for several pictures of the document, in one step. */
  replacePictures(made: readonly OptimizedPicture[]): Promise<void>
  /** Into the drawing that is worked in; the new ones are selected. */
  addDrawingPictures(files: readonly File[]): Promise<void>
  readonly imagePickerBusy: Ref<boolean>
  /** Lets the host choose a picture, if it has a way of its own. */
  pickImageFromHost(target: 'insert' | 'replace'): Promise<void>
  formatSelectedPictures(format: PictureFormat): void
  rotateSelectedPictures(degrees: number): void
  toggleSelectedPictureCrop(): void
  /**
   * The box grows by the share that was hidden: 180 px wide with a quarter cut off at the left
   * becomes 180 / 0.75 = 240 px. The visible share counts as at least 0.02, which keeps the
   * divisor above zero.
   */
  resetSelectedPictureCrop(): void
}

/** How large a picture stands in a drawing, in CSS pixels. */
async function sizeInDrawing(file: Blob): Promise<{ readonly width: number; readonly height: number }> {
  try {
    const bitmap = await createImageBitmap(file)
    const { width, height } = bitmap
    bitmap.close()
    // Fits into 240 by 170 px and doesn't enlarge: 1200 by 800 is scaled by 0.2 to 240 by 160. The
    // floor of 24 px comes afterwards, so a very narrow strip departs from its proportions.
    const scale = Math.min(1, 240 / Math.max(1, width), 170 / Math.max(1, height))
    return { width: Math.max(24, Math.round(width * scale)), height: Math.max(24, Math.round(height * scale)) }
  } catch {
    // A file that the browser can't decode still gets a box, and adding it goes on.
    return { width: 220, height: 140 }
  }
}

async function pixelsOf(file: Blob) {
  const bitmap = await createImageBitmap(file).catch(() => undefined)
  // Read before closing, since a closed bitmap reports 0 for both sides.
  const size = bitmap && { width: bitmap.width, height: bitmap.height }
  bitmap?.close()
  return size
}

/** The largest size that pixels have in the box of a picture, in CSS pixels. */
function sizeWithin(
  { width, height }: { width: number; height: number },
  { widthPx = 240, heightPx = 150 }: PictureNode,
) {
  // The smaller ratio keeps both sides within the box: 300 by 400 pixels in 240 by 150 are scaled
  // by 0.375 to 113 by 150.
  const scale = Math.min(widthPx / width, heightPx / height)
  return { widthPx: Math.round(width * scale), heightPx: Math.round(height * scale) }
}

const DEFAULT_SIZE = { width: 240, height: 150 }

/**
 * Puts a picture into the text, and gives the place behind it. The caret goes there unless it is to stay at its letters.
 * One that comes together with the one before it continues its step.
 */
export function placePicture(
  editor: Pick<DocxEditorController, 'snapshot' | 'applyChange'>,
  picture: Omit<DocxCommand<'picture.insert'>, 'type'>,
  isCaretKept: boolean,
  continuesStep = false,
): WordPosition | undefined {
  // Both are taken before the change: survivingSelection needs the old selection and the old
  // document to carry the caret over into the new one.
  const { document, selection } = editor.snapshot.value
  const result = editor.applyChange({ type: 'picture.insert', ...picture }, { source: 'user', continuesStep })
  const kept =
    result &&
    isCaretKept &&
    survivingSelection(selection, document, editor.snapshot.value.document, { followsText: true })
  if (kept) editor.applyChange({ type: 'selection.set', selection: kept }, { source: 'system' })
  // A change without a result gives no place, and insertPictures stops there.
  return result && (result.afterSelection?.focus ?? picture.at)
}

export function useDocxPictures(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'controller'
    | 'reportFailure'
    | 'applyChange'
    | 'applyChanges'
    | 'captureDocumentOperation'
    | 'grownBoxCommands'
    | 'openDrawing'
    | 'selectedDrawingElementIds'
    | 'props'
    | 'editorRoot'
    | 'selectObject'
    | 'revealInlineObject'
  >,
  readingPictures: ReadingPictures,
): DocxPictures {
  const cropPictureId = ref<string | null>(null)
  const selectedPictures = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (selection?.kind !== 'object') return []
    // Ids that lead to no picture in the current document, such as those of drawings, are left
    // out.
    return (selection.objectIds ?? []).flatMap((id) => {
      const node = findInlineNode(document, id)?.node
      return node?.type === 'inlinePicture' ? [node] : []
    })
  })
  const selectedPicture = computed(() => selectedPictures.value[0])
  // Cropping ends when another picture or none is selected. A new node with the same id, as after
  // a change of format, leaves it on.
  watch(selectedPicture, (picture) => {
    if (cropPictureId.value !== picture?.id) cropPictureId.value = null
  })

  // The whole selection is changed in one call. With no picture selected, nothing is sent.
  const writeEach = (make: (picture: PictureNode) => DocxCommand) => {
    const commands = selectedPictures.value.map(make)
    if (commands.length) editor.applyChanges(commands, { source: 'user' })
  }
  const nameOf = (file: Blob) => (file instanceof File && file.name ? { fileName: file.name } : {})

  /** Whether pixels are in the proportions of the whole picture, without its crop. */
  function isSameShape({ width, height }: { width: number; height: number }, { id }: PictureNode): boolean {
    const image = editor.editorRoot.value?.querySelector<HTMLImageElement>(
      `[data-word-node-id="${CSS.escape(id)}"] img`,
    )
    const { naturalWidth = 0, naturalHeight = 0 } = image ?? {}
    // An image that is missing or not loaded has no natural size and counts as another shape. The
    // ratios may differ by less than 2 %: 300 × 200 against 600 × 400 gives exactly 1, while 300 ×
    // 180 gives 1.11 and fails.
    return naturalHeight > 0 && Math.abs((width * naturalHeight) / (height * naturalWidth) - 1) < 0.02
  }

  /** The object before a place. */
  function objectBefore({ blockId, offset }: WordPosition): InlineNode | undefined {
    const paragraph = findParagraph(editor.snapshot.value.document, blockId)
    let found: InlineNode | undefined
    if (!paragraph) return undefined
    walkInlineNodes([paragraph], (node) => {
      // A picture fills one offset, so the one that ends at a place starts one before it.
      if (node.type === 'inlinePicture' && inlineOffsetOf(paragraph.children, node.id) === offset - 1) found = node
    })
    return found
  }

  async function insertPictures(files: readonly Blob[], at?: WordPosition, density = 1) {
    const isCurrent = editor.captureDocumentOperation()
    let place = at ?? editor.snapshot.value.selection?.anchor
    // As text, selections are compared by their content and not by identity.
    const caret = () => JSON.stringify(editor.snapshot.value.selection)
    let known = caret()
    // Once true, it stays so for the remaining files: the caret is kept at its letters, and later
    // pictures no longer continue the step of the one before.
    let hasGoneOn = false
    try {
      for (const [index, file] of files.entries()) {
        if (!place) return
        const asset = await readingPictures(editor.controller.registerMediaAsset(file, nameOf(file)))
        if (!isCurrent()) return
        // Large photos take a while: whoever writes on meanwhile keeps the caret.
        hasGoneOn ||= caret() !== known
        const { intrinsicWidthPx: width, intrinsicHeightPx: height } = asset
        // At a density of 2, an image of 800 by 600 pixels stands at 400 by 300. At 1, or when its
        // size is unknown, no size is sent.
        const size = density !== 1 && width && height ? { widthPx: width / density, heightPx: height / density } : {}
        const picture = { at: place, assetId: asset.id, format: { altText: '', ...size } }
        const behind = placePicture(editor, picture, hasGoneOn, index > 0 && !hasGoneOn)
        if (!behind) return
        place = behind
        // Read again because placePicture itself may have moved the caret, which would look like
        // the user's doing at the next file.
        known = caret()
      }
      // Who chose a picture goes on with it; who pasted or dropped one goes on writing.
      const inserted = !at && !hasGoneOn && place && files.length > 0 ? objectBefore(place) : undefined
      if (!inserted) return
      editor.selectObject(inserted.id, place!.blockId)
      await editor.revealInlineObject(inserted.id, place!.blockId)
    } catch (reason) {
      if (isCurrent()) editor.reportFailure(reason)
    }
  }

  const imagePickerBusy = ref(false)

  return {
    selectedPictures,
    selectedPicture,
    cropPictureId,
    insertPictures,
    async replacePictures(made) {
      const isCurrent = editor.captureDocumentOperation()
      try {
        const commands: DocxCommand[] = []
        for (const { file, source } of made) {
          const { id } = source as { readonly id?: string }
          // Looked up when its turn comes, as the document may have changed while earlier files
          // were read. Pictures that are gone are passed over.
          const node = id === undefined ? undefined : findInlineNode(editor.snapshot.value.document, id)?.node
          if (node?.type !== 'inlinePicture') continue
          const asset = await readingPictures(editor.controller.registerMediaAsset(file, nameOf(file)))
          if (!isCurrent()) return
          commands.push({ type: 'picture.replaceMedia', pictureId: node.id, assetId: asset.id })
        }
        // Sent after the loop, so a file that fails to be read leaves the whole set unapplied.
        if (commands.length) editor.applyChanges(commands, { source: 'user' })
      } catch (reason) {
        if (isCurrent()) editor.reportFailure(reason)
      }
    },
    async addDrawingPictures(files) {
      const isCurrent = editor.captureDocumentOperation()
      const drawing = editor.openDrawing.value
      if (!drawing) return
      const { id: drawingId, widthPx = 620, heightPx = 360, elements } = drawing
      // The ids from before the first file tell the new elements apart at the end.
      const known = new Set(elements.map(({ id }) => id))
      const count = elements.filter(({ kind }) => kind === 'image').length
      try {
        for (const [index, file] of files.entries()) {
          const asset = await readingPictures(editor.controller.registerMediaAsset(file, nameOf(file)))
          const { width, height } = await sizeInDrawing(file)
          if (!isCurrent()) return
          // Pictures are shifted by 18 px for each image before them, so that they don't hide one
          // another completely. With two images there already, one 240 px wide on 620 px starts at
          // 190 + 36 = 226. The least is 16, which also holds for pictures larger than the
          // drawing.
          const offset = 18 * (count + index)
          const place = (room: number, size: number) => Math.max(16, Math.round((room - size) / 2) + offset)
          const box = { x: place(widthPx, width), y: place(heightPx, height), width, height }
          const element = { id: '', kind: 'image' as const, assetId: asset.id, name: file.name, altText: '', ...box }
          // Applied file by file, so pictures added before a failure stay in the drawing.
          editor.applyChanges([
            ...editor.grownBoxCommands(),
            { type: 'drawing.element.add', drawingId, element },
            { type: 'drawing.canvas.fit', drawingId, padding: 1 },
          ])
        }
        const added = editor.openDrawing.value?.elements.filter(({ id }) => !known.has(id)) ?? []
        editor.selectedDrawingElementIds.value = added.map(({ id }) => id)
      } catch (reason) {
        if (isCurrent()) editor.reportFailure(reason)
      }
    },
    imagePickerBusy,
    async pickImageFromHost(target) {
      const { imagePicker } = editor.props
      // A second call does nothing while the first is still choosing or placing its file.
      if (!imagePicker || imagePickerBusy.value) return
      const isCurrent = editor.captureDocumentOperation()
      imagePickerBusy.value = true
      try {
        const file = await imagePicker()
        if (!file || !isCurrent()) return
        // `this` is the returned object, so pickImageFromHost has to be called as its method.
        if (target === 'replace') await this.replaceSelectedPicture(file)
        else await insertPictures([file])
      } catch (reason) {
        if (isCurrent()) editor.reportFailure(reason)
      } finally {
        imagePickerBusy.value = false
      }
    },
    async replaceSelectedPicture(file) {
      // Held from before the reading, so a selection that moves on meanwhile doesn't send the file
      // to another picture.
      const { value: picture } = selectedPicture
      if (!picture) return
      const isCurrent = editor.captureDocumentOperation()
      try {
        const asset = await readingPictures(editor.controller.registerMediaAsset(file, nameOf(file)))
        if (!isCurrent()) return
        editor.applyChanges([{ type: 'picture.replace', pictureId: picture.id, assetId: asset.id, altText: '' }])
      } catch (reason) {
        if (isCurrent()) editor.reportFailure(reason)
      }
    },
    async remakePictures(made, isCut = false) {
      const isCurrent = editor.captureDocumentOperation()
      const commands: DocxCommand[] = []
      try {
        for (const { picture, file } of made) {
          const asset = await readingPictures(editor.controller.registerMediaAsset(file, nameOf(file)))
          const target = { pictureId: picture.id, assetId: asset.id }
          // Undefined for a file that can't be decoded: the picture is then replaced without a
          // size being sent.
          const pixels = await pixelsOf(file)
          if (!isCurrent()) return
          // The same picture with other colours keeps its crop.
          if (pixels && !isCut && isSameShape(pixels, picture)) {
            commands.push({ type: 'picture.replaceMedia', ...target })
            continue
          }
          commands.push({ type: 'picture.replace', ...target, altText: picture.altText ?? '' })
          // What was cut off makes the picture smaller, never larger.
          const size = pixels && sizeWithin(pixels, picture)
          if (size) commands.push({ type: 'picture.format', pictureId: picture.id, format: size })
        }
        editor.applyChanges(commands, { source: 'user' })
      } catch (reason) {
        if (isCurrent()) editor.reportFailure(reason)
      }
    },
    formatSelectedPictures: (format) => writeEach(({ id }) => ({ type: 'picture.format', pictureId: id, format })),
    rotateSelectedPictures: (degrees) =>
      writeEach((picture) => {
        // Brings the angle into the range from 0 to below 360, also for negative turns: 0 − 90
        // gives −90, which becomes 270.
        const turned = { ...picture, rotation: ((((picture.rotation ?? 0) + degrees) % 360) + 360) % 360 }
        const { rotation, verticalPosition: { relativeTo = 'paragraph', offsetPx = 0, align } = {} } = turned
        // Measured on the turned copy, not on the picture as it stands. A wrapped picture with an
        // offset from its paragraph is moved down to this value if it lies higher; aligned ones
        // and those measured from elsewhere keep their position.
        const reach = turnedReach(turned).y
        // It turns about its middle: the text above it would come to lie below its upper end.
        const isTooHigh = isWrapped(turned) && relativeTo === 'paragraph' && align === undefined && offsetPx < reach
        const verticalPosition = { relativeTo, offsetPx: Math.round(reach) }
        return {
          type: 'picture.format',
          pictureId: picture.id,
          format: { rotation, ...(isTooHigh && { verticalPosition }) },
        }
      }),
    toggleSelectedPictureCrop() {
      // With nothing selected, the result below is null either way, so no cropping starts.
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
