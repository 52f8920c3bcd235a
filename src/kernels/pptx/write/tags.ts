import { declaredPrefixes, tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PptxSlide } from '@/presentation/model'
import { mergedTags, tagPartsOf } from '../read/tags'
import { type EditableElement, fragment } from '../xml/editable'
import { nextPath } from './media'
import type { PartWriter } from './part-writer'

/** Makes the names and values that hang on a slide those of its record. `common` is the slide's `p:cSld`. */
export function writeTags(common: EditableElement, { tags = {} }: Pick<PptxSlide, 'tags'>, part: PartWriter): void {
  const { editor, deck } = part.save
  const list = common.child('p:custDataLst')
  const now = mergedTags(tagPartsOf(deck.file, part.scope.part, list)) ?? {}
  if (isEqual(now, tags)) return
  list?.remove('p:tags')
  const entries = Object.entries(tags)
  if (entries.length === 0) {
    if (list?.children.length === 0) common.remove('p:custDataLst')
    return
  }
  // Copies of a slide share the part that was there: the new values are this slide's alone.
  const path = nextPath(editor, 'ppt/tags/tag', 'xml')
  const written = entries.map(([name, val]) => tag('p:tag', { name, val })).join('')
  editor.add({
    path,
    contentType: 'application/vnd.openxmlformats-officedocument.presentationml.tags+xml',
    content: `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<p:tagLst${declaredPrefixes('p')}>${written}</p:tagLst>`,
  })
  common.ensure('p:custDataLst').insert(fragment(tag('p:tags', { 'r:id': part.relate('tags', path) })))
}
