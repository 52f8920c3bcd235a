import { sharedAssets } from '@/core/collaboration'
import { type VsdxElement, vsdxAssetOf } from '../model'

/** The address that also others can show, who lack what this program holds; the same when nothing is held for it. */
export function portablePicture(src: string): string {
  const asset = vsdxAssetOf(src)
  return asset && sharedAssets.held(asset.id) !== undefined ? sharedAssets.displaySrc(src) : src
}

/** The elements with their pictures in them, to be taken elsewhere. */
export const withPortablePictures = (elements: readonly VsdxElement[]): VsdxElement[] =>
  elements.map((element): VsdxElement => {
    if (element.kind === 'image') return { ...element, src: portablePicture(element.src) }
    if (element.kind !== 'shape' || !element.children) return element
    return { ...element, children: withPortablePictures(element.children) }
  })
