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

const W14 = 'http://schemas.microsoft.com/office/word/2010/wordml'
const COMPATIBILITY = 'http://schemas.openxmlformats.org/markup-compatibility/2006'

/** A part's start tag with the prefixes that written markup uses. Those that older programs don't know are optional. */
export function withPrefixes(rootTag: string, isStrict: boolean): string {
  const base = isStrict ? 'http://purl.oclc.org/ooxml' : 'http://schemas.openxmlformats.org'
  const year = isStrict ? '' : '/2006'
  const main = isStrict ? `${base}/wordprocessingml/main` : `${base}/wordprocessingml/2006/main`
  const wanted = {
    w: main,
    r: `${base}/officeDocument${year}/relationships`,
    m: `${base}/officeDocument${year}/math`,
    mc: COMPATIBILITY,
    w14: W14,
  }
  let tag = rootTag
  const add = (text: string) => {
    tag = tag.replace(/\s*>$/, `${text}>`)
  }
  for (const [prefix, uri] of Object.entries(wanted))
    if (!tag.includes(`xmlns:${prefix}=`)) add(` xmlns:${prefix}="${uri}"`)
  const ignorable = /\smc:Ignorable\s*=\s*"([^"]*)"/.exec(tag)
  if (!ignorable) add(' mc:Ignorable="w14"')
  else if (!ignorable[1]!.split(/\s+/).includes('w14')) {
    tag = tag.replace(ignorable[0], ` mc:Ignorable="${`${ignorable[1]} w14`.trim()}"`)
  }
  return tag
}
