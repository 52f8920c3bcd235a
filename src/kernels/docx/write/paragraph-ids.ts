import { declaredPrefixes } from '@/ooxml'
import type { ParagraphIds } from '../read/context'
import type { XmlElement } from '../xml/element'

/** The markup of an element with an identifier on every paragraph and table row in it. */
export function withParagraphIds(source: string, element: XmlElement, path: string, ids: ParagraphIds): string {
  const places: { readonly at: number; readonly id: string }[] = []
  const visit = (one: XmlElement, at: string) => {
    // What older programs read instead holds the same paragraphs once more.
    if (one.name === 'mc:Fallback') return
    if ((one.name === 'w:p' || one.name === 'w:tr') && one.attributes['w14:paraId'] === undefined) {
      const name = /^<[^\s/>]+/.exec(source.slice(one.start, one.contentStart))![0]
      places.push({ at: one.start + name.length, id: ids.named(at) })
    }
    for (const [index, child] of one.children.entries()) visit(child, `${at}.${index}`)
  }
  visit(element, path)
  if (places.length === 0) return source.slice(element.start, element.end)
  let out = ''
  let from = element.start
  for (const { at, id } of places) {
    out += `${source.slice(from, at)} w14:paraId="${id}"`
    from = at
  }
  return out + source.slice(from, element.end)
}

/** A part's start tag with the prefixes that written markup uses. Those that older programs don't know are optional. */
export function withPrefixes(rootTag: string, isStrict: boolean): string {
  const missing = ['w', 'r', 'm', 'mc', 'w14'].filter((prefix) => !new RegExp(`\\sxmlns:${prefix}\\s*=`).test(rootTag))
  const ignorable = /\smc:Ignorable\s*=\s*(["'])(.*?)\1/.exec(rootTag)
  const ignored = ignorable?.[2]!.split(/\s+/).filter(Boolean) ?? []
  const tag =
    ignorable && !ignored.includes('w14')
      ? rootTag.replace(ignorable[0], ` mc:Ignorable="${[...ignored, 'w14'].join(' ')}"`)
      : rootTag
  const added =
    (missing.length > 0 ? declaredPrefixes(missing.join(' '), isStrict) : '') + (ignorable ? '' : ' mc:Ignorable="w14"')
  return tag.replace(/\s*>$/, `${added}>`)
}
