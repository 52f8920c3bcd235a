import { nextTick, onBeforeUnmount, ref, shallowRef, type Ref } from 'vue'
import { noCrop, smallestCropWindow, type ImageCrop, type ImageEditState, type ImageSize } from '../model'
import { cropForRatio } from '../pipeline'

/** The whole selection, or the corner between two edges: n, s, w, e. */
export type CropHandle = 'move' | 'nw' | 'ne' | 'sw' | 'se'

export interface CropOptions {
  readonly isReadonly: () => boolean
  readonly working: Readonly<Ref<ImageEditState>>
  readonly showBefore: Ref<boolean>
  readonly size: Readonly<Ref<ImageSize>>
  fitImage(): void
  commit(crop: ImageCrop): void
}

const clamp = (value: number, most: number) => Math.min(Math.max(0, most), Math.max(0, value))

/** A crop after one of its handles has moved by fractions of the picture. */
export function moveCropHandle(crop: ImageCrop, handle: CropHandle, dx: number, dy: number): ImageCrop {
  const { left, top, right, bottom } = crop
  if (handle === 'move') {
    const [width, height] = [1 - left - right, 1 - top - bottom]
    const [movedLeft, movedTop] = [clamp(left + dx, 1 - width), clamp(top + dy, 1 - height)]
    return { left: movedLeft, top: movedTop, right: 1 - width - movedLeft, bottom: 1 - height - movedTop }
  }
  const window = smallestCropWindow
  return {
    left: handle.includes('w') ? clamp(left + dx, 1 - right - window) : left,
    right: handle.includes('e') ? clamp(right - dx, 1 - left - window) : right,
    top: handle.includes('n') ? clamp(top + dy, 1 - bottom - window) : top,
    bottom: handle.includes('s') ? clamp(bottom - dy, 1 - top - window) : bottom,
  }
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
  const refit = () => void nextTick(fitImage)
  const moveHandle = (handle: CropHandle, from: ImageCrop, dx: number, dy: number) => {
    draftCrop.value = moveCropHandle(from, handle, dx, dy)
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
    resetCrop() {
      draftCrop.value = noCrop
      cropRatio.value = 'free'
    },
    selectCropRatio(option: string) {
      cropRatio.value = option
      if (option === 'free') return
      const { width, height } = size.value
      draftCrop.value = cropForRatio(size.value, option === 'original' ? width / height : Number(option))
    },
    startCropDrag(handle: CropHandle, event: PointerEvent) {
      if (isReadonly() || event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      const control = event.currentTarget as HTMLElement
      const frame = control.closest('.qrn-kit-image-editor__crop-frame')?.getBoundingClientRect()
      if (!frame) return
      control.focus({ preventScroll: true })
      const start = draftCrop.value
      const move = ({ clientX, clientY }: PointerEvent) => {
        moveHandle(handle, start, (clientX - event.clientX) / frame.width, (clientY - event.clientY) / frame.height)
      }
      stopDrag?.()
      stopDrag = () => {
        removeEventListener('pointermove', move)
        removeEventListener('pointerup', stopDrag!)
        removeEventListener('pointercancel', stopDrag!)
      }
      addEventListener('pointermove', move)
      addEventListener('pointerup', stopDrag)
      addEventListener('pointercancel', stopDrag)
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
      moveHandle(handle, draftCrop.value, (step[0] * pixels) / width, (step[1] * pixels) / height)
    },
  }
}
