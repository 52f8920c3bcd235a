import { OpenXmlPackage, withRenamedParts } from '@/ooxml'
import { childrenNamed } from '../xml/element'
import { EditablePart } from '../xml/editable'

/**
 * In a file with custom shows the slides are named by their places: there are programs that look for the slides of such
 * a show by the numbers in their names, and can't open the file when one is higher than there are slides.
 */
export function withNumberedSlides(bytes: Uint8Array): Uint8Array {
  const file = new OpenXmlPackage(bytes)
  const { mainPart: presentation } = file
  const markup = presentation === undefined ? undefined : file.load(presentation)
  if (!markup?.includes('custShowLst')) return bytes
  const paths = new Map(file.loadRelationships(presentation!).map(({ id, partPath }) => [id, partPath]))
  const slides = childrenNamed(new EditablePart(markup).root.child('p:sldIdLst'), 'p:sldId')
  const names = new Map(
    slides.flatMap(({ attributes }, index) => {
      const path = paths.get(attributes['r:id'] ?? '')
      return path === undefined ? [] : [[path, `ppt/slides/slide${index + 1}.xml`] as const]
    }),
  )
  const isTaken = (name: string) => file.get(name) !== undefined && !names.has(file.get(name)!.name)
  if ([...names].every(([path, name]) => path === name) || [...names.values()].some(isTaken)) return bytes
  return withRenamedParts(bytes, names)
}
