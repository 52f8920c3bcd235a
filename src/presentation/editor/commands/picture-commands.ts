import { uprightPicture } from '@/graphics/pictures/view'
import type { Box } from '@/graphics/shapes'
import { type EditorAction, isInheritedProjection, type PptxImageElement, type PptxPictureSource } from '../../model'
import type { PresentationEditor } from '../editor-context'
import { pictureDataUrl, pictureSize } from './insert-commands'

/** A picture of the deck, with the address at which the page shows it. The background of a slide is no element. */
export interface DeckPicture {
  readonly slideId: string
  readonly elementId?: string
  readonly name: string
  readonly source: string
}

type Target = Required<Pick<DeckPicture, 'slideId' | 'elementId'>>

interface MadePicture {
  readonly target: Pick<DeckPicture, 'slideId' | 'elementId'>
  readonly file: Blob
  readonly isCut?: boolean
}

/** Others, such as metafiles, tell their size only when they are drawn. */
const DRAWN_BY_PAGES = /^image\/(png|jpeg|gif|webp|bmp)$/

interface Size {
  readonly width: number
  readonly height: number
}

/** What is done with the pixels of pictures. */
export interface PictureCommands {
  /**
   * Another picture in the place of this one. What was cut off stays so if it has the same proportions, unless the
   * picture comes without that.
   */
  replace(target: Target, file: Blob, isCut?: boolean): Promise<void>
  /** Files made from the same pictures. */
  replaceAll(pictures: readonly MadePicture[]): Promise<void>
  /** The slides' own that the page can show, not those of their layouts; the same file counts once for each place. */
  all(): Promise<readonly DeckPicture[]>
  /** Of the picture that is drawn for an element; nothing before it has come. */
  naturalSize(elementId: string): Size | undefined
  fit(picture: PptxImageElement, mode: 'fill' | 'fit' | 'stretch'): void
  /** As large as it is, if the slide has room for that. */
  resetSize(picture: PptxImageElement): void
}

type Shared = Pick<PresentationEditor, 'deck' | 'selection' | 'view' | 'cropping'>

export function createPictureCommands({ deck, selection, view, cropping }: Shared): PictureCommands {
  const naturalSize = (elementId: string) => {
    const node = view.rendered.value?.elementNode(elementId)
    const picture = node?.querySelector('img')
    // Metafiles say how large they are, and are drawn with more pixels.
    const { resourceNativeImageWidth, resourceNativeImageHeight } = node?.dataset ?? {}
    const width = Number(resourceNativeImageWidth) || picture?.naturalWidth
    const height = Number(resourceNativeImageHeight) || picture?.naturalHeight
    return width && height ? { width, height } : undefined
  }
  const slideOf = (slideId: string) => deck.document.value?.slides.find(({ id }) => id === slideId)
  const elementOf = ({ slideId, elementId }: Target) => slideOf(slideId)?.elements.find(({ id }) => id === elementId)

  /** The place of the layout that a picture fills as far as its proportions let it, else its own frame. */
  function roomOf(slideId: string, element: PptxImageElement): Box {
    const { slides, layouts = [] } = deck.document.value!
    const layoutId = slides.find(({ id }) => id === slideId)?.layoutId
    const { type, idx } = element.placeholder ?? {}
    const place = layouts
      .find(({ id }) => id === layoutId)
      ?.elements.find(({ placeholder: one }) => one && one.type === type && one.idx === idx)
    if (!place) return element
    const [left, top] = [element.x - place.x, element.y - place.y]
    const [right, bottom] = [place.width - element.width - left, place.height - element.height - top]
    const isFitted = Math.abs(left - right) < 1 && Math.abs(top - bottom) < 1 && Math.abs(Math.min(left, top)) < 1
    return isFitted ? place : element
  }

  /** Nothing for a picture that is gone. */
  async function replacing(
    target: Target,
    given: Blob,
    before: Size | undefined,
    isCut = false,
  ): Promise<readonly EditorAction[]> {
    const file = await uprightPicture(given)
    const size = await pictureSize(file, true)
    if (!size && DRAWN_BY_PAGES.test(file.type)) throw new Error('The picture is damaged.')
    const src = await pictureDataUrl(file)
    const element = elementOf(target)
    if (element?.type !== 'image') return []
    const { slideId, elementId } = target
    const put: EditorAction = { type: 'replaceImage', slideId, elementId, src }
    if (!size || !before) return [put]
    const isSame = !isCut && Math.abs((size.width * before.height) / (size.height * before.width) - 1) < 0.02
    if (isSame) {
      const { crop, fillRect } = element
      if (!crop && !fillRect) return [put]
      return [put, { type: 'updateImageCrop', slideId, elementId, crop: crop ?? null, fillRect: fillRect ?? null }]
    }
    // Within the room of the old one, in its own proportions.
    const room = roomOf(slideId, element)
    const scale = Math.min(room.width / size.width, room.height / size.height)
    const [width, height] = [size.width * scale, size.height * scale]
    const box = {
      x: room.x + (room.width - width) / 2,
      y: room.y + (room.height - height) / 2,
      width,
      height,
    }
    return [put, { type: 'updateElementGeometry', slideId, elements: [{ elementId, ...box }] }]
  }

  /** The same picture in another file behind a slide. */
  async function replacingBackground(slideId: string, file: Blob): Promise<readonly EditorAction[]> {
    const src = await pictureDataUrl(file)
    const { type, image } = slideOf(slideId)?.backgroundFill ?? {}
    if (type !== 'image' || !image) return []
    const { relId: _, sourcePath: __, mediaPath: ___, sourceMode: ____, ...look } = image
    return [{ type: 'updateSlideBackgroundFill', slideId, fill: { type, image: { ...look, src } } }]
  }

  const commands: PictureCommands = {
    naturalSize,
    async replace(target, file, isCut) {
      const { value: session } = deck.session
      const actions = await replacing(target, file, naturalSize(target.elementId), isCut)
      if (deck.session.value === session && actions.length) deck.run(actions)
    },
    async replaceAll(pictures) {
      const { value: session } = deck.session
      const actions: EditorAction[] = []
      // Only what was cut has other proportions.
      for (const { target, file, isCut } of pictures) {
        const { slideId, elementId } = target
        const replaced =
          elementId === undefined
            ? replacingBackground(slideId, file)
            : replacing({ slideId, elementId }, file, await pictureSize(file), isCut)
        actions.push(...(await replaced))
      }
      if (deck.session.value === session && actions.length) deck.run(actions)
    },
    async all() {
      const { value: parts } = deck.parts
      const found: DeckPicture[] = []
      async function note(
        picture: Omit<DeckPicture, 'source'>,
        { src, relId, sourcePath, sourceMode }: PptxPictureSource,
      ) {
        if (sourceMode === 'link') return
        const loaded = relId !== undefined && sourcePath !== undefined && (await parts?.load(sourcePath, relId))
        const source = (loaded && loaded.url) || parts?.source.assetUrl?.(src ?? '') || src
        if (source) found.push({ ...picture, source })
      }
      for (const { id: slideId, name = slideId, elements, backgroundFill } of deck.document.value?.slides ?? []) {
        if (backgroundFill?.type === 'image' && backgroundFill.image)
          await note({ slideId, name }, backgroundFill.image)
        for (const element of elements) {
          if (element.type !== 'image' || isInheritedProjection(element)) continue
          await note({ slideId, elementId: element.id, name: element.name ?? element.id }, element)
        }
      }
      return found
    },
    fit(picture, mode) {
      cropping.value = undefined
      const { width: imageWidth, height: imageHeight } = naturalSize(picture.id) ?? {}
      const size = imageWidth && imageHeight ? { imageWidth, imageHeight } : {}
      deck.run([{ type: 'updateImageCrop', slideId: selection.slide.value!.id, elementId: picture.id, mode, ...size }])
    },
    resetSize(picture) {
      const size = naturalSize(picture.id)
      const room = deck.document.value?.slideSize
      if (!size || !room) return
      const { left = 0, top = 0, right = 0, bottom = 0 } = picture.crop ?? {}
      const [shownWidth, shownHeight] = [size.width * (1 - left - right), size.height * (1 - top - bottom)]
      const scale = Math.min(1, room.width / shownWidth, room.height / shownHeight)
      const [width, height] = [shownWidth * scale, shownHeight * scale]
      const box = { x: picture.x + (picture.width - width) / 2, y: picture.y + (picture.height - height) / 2 }
      const slideId = selection.slide.value!.id
      const elements = [{ elementId: picture.id, ...box, width, height }]
      deck.run([{ type: 'updateElementGeometry', slideId, elements }])
    },
  }
  return commands
}
