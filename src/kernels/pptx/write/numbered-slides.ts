import { OpenXmlPackage, withRenamedParts } from '@/ooxml'
import { childrenNamed } from '../xml/element'
import { EditablePart } from '../xml/editable'

/**
 * Where links or custom shows lead to slides, these are named by their places: there are programs that find them by the
 * numbers in their names. They would show other slides, or fail on a number that is higher than there are slides.
 */
export function withNumberedSlides(bytes: Uint8Array): Uint8Array {
  const file = new OpenXmlPackage(bytes)
  const { mainPart: presentation } = file
  const markup = presentation === undefined ? undefined : file.load(presentation)
  if (markup === undefined) return bytes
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
  const hasLink = (path: string) => file.loadRelationships(path).some(({ kind }) => kind === 'slide')
  return markup.includes('custShowLst') || [...names.keys()].some(hasLink) ? withRenamedParts(bytes, names) : bytes
}
