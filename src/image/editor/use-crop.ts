/*
 * Holds a draft crop while crop mode is on and commits it only when it is applied; cancelling just
 * leaves the draft behind. Pointer and keys both give a way on the screen, which is translated
 * into the turned picture, made a fraction of its sides and passed to `moveHandle`. One drag at
 * most is under way, and closing, unmounting or a new press ends it.
 */
import { nextTick, onBeforeUnmount, ref, shallowRef, type Ref } from 'vue'
import { noCrop, type ImageCrop, type ImageEditState, type ImageSize } from '../model'
import { cropForRatio } from '../pipeline'
import { followCropDrag } from './crop-drag'
import { isOnItsSide, moveCropHandle, wayInPicture, type CropHandle } from './crop-handles'

export interface CropOptions {
  readonly isReadonly: () => boolean
  readonly working: Readonly<Ref<ImageEditState>>
  readonly showBefore: Ref<boolean>
  readonly size: Readonly<Ref<ImageSize>>
  fitImage(): void
  commit(crop: ImageCrop): void
}

/** Crop mode: a draft of the crop that becomes one step when it is applied. */
export function useCrop({ isReadonly, working, showBefore, size, fitImage, commit }: CropOptions) {
  const cropMode = ref(false)
  const draftCrop = shallowRef<ImageCrop>(noCrop)
  const cropRatio = ref('free')
  let stopDrag: (() => void) | undefined

  const close = () => {
    stopDrag?.()
    cropMode.value = false
  }
  // Waits until Vue has drawn the changed mode, so that the picture is fitted into the layout it
  // then has.
  const refit = () => void nextTick(fitImage)
  const moveHandle = (handle: CropHandle, from: ImageCrop, dx: number, dy: number) => {
    draftCrop.value = moveCropHandle(from, handle, dx, dy)
    // Pulling a corner breaks a chosen ratio; moving the whole selection keeps its shape.
    if (handle !== 'move') cropRatio.value = 'free'
  }

  onBeforeUnmount(() => stopDrag?.())

  return {
    cropMode,
    draftCrop,
    cropRatio,
    closeCrop: close,
    startCrop() {
      if (isReadonly()) return
      // Begins with the crop already in force, so that it can be widened again as well.
      draftCrop.value = working.value.crop
      cropRatio.value = 'free'
      cropMode.value = true
      showBefore.value = false
      refit()
    },
    cancelCrop() {
      close()
      refit()
    },
    applyCrop() {
      commit(draftCrop.value)
      close()
      refit()
    },
    // Changes the draft alone: crop mode stays on, and nothing is committed until the crop is
    // applied.
    resetCrop() {
      draftCrop.value = noCrop
      cropRatio.value = 'free'
    },
    selectCropRatio(option: string) {
      cropRatio.value = option
      if (option === 'free') return
      const { width, height } = size.value
      // Ratios are meant as seen. On a picture that lies on its side, 16:9 is cut as 9:16 of its
      // own pixels; `original` takes the picture's own sides and needs no turning.
      const shown = isOnItsSide(working.value) ? 1 / Number(option) : Number(option)
      draftCrop.value = cropForRatio(size.value, option === 'original' ? width / height : shown)
    },
    startCropDrag(handle: CropHandle, event: PointerEvent) {
      if (isReadonly() || event.button !== 0 || !event.isPrimary) return
      event.preventDefault()
      const control = event.currentTarget as HTMLElement
      // Its own sides, however it is turned.
      const frame = control.closest<HTMLElement>('.qrn-kit-image-editor__crop-frame')
      if (!frame) return
      control.focus({ preventScroll: true })
      // Each move is reckoned from the crop at the press and the whole way since, so a pointer
      // that ran past the edge and comes back finds its handle again. A second finger brings back
      // this crop and ratio.
      const start = draftCrop.value
      const ratio = cropRatio.value
      const move = (across: number, down: number) => {
        const { x, y } = wayInPicture(working.value, across, down)
        // In a frame 400 wide, a way of 40 is 0.1 of the picture.
        moveHandle(handle, start, x / frame.offsetWidth, y / frame.offsetHeight)
      }
      // The earlier drag has to end before its function is replaced, or its listeners could no
      // longer be removed.
      stopDrag?.()
      stopDrag = followCropDrag(event, move, () => {
        draftCrop.value = start
        cropRatio.value = ratio
      })
    },
    nudgeCrop(handle: CropHandle, event: KeyboardEvent) {
      const steps: Readonly<Record<string, readonly [number, number]>> = {
        ArrowLeft: [-1, 0],
        ArrowRight: [1, 0],
        ArrowUp: [0, -1],
        ArrowDown: [0, 1],
      }
      const step = steps[event.key]
      if (!step || isReadonly()) return
      event.preventDefault()
      const pixels = event.shiftKey ? 10 : 1
      const { width, height } = size.value
      const { x, y } = wayInPicture(working.value, step[0] * pixels, step[1] * pixels)
      // Keys count in pixels of the picture and not of the screen: one step in a picture 40 wide
      // is 0.025.
      moveHandle(handle, draftCrop.value, x / width, y / height)
    },
  }
}
