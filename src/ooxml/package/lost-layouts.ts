import { declaredPrefixes } from '../xml/namespaces'
import type { PackageEditor } from './package-editor'

const SLIDE_LAYOUT = 'application/vnd.openxmlformats-officedocument.presentationml.slideLayout+xml'
/** Above those that programs give. */
const LIST_ID = 4_100_000_000

const placeholder = (id: number, name: string, kind: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr/><p:nvPr><p:ph ${kind}/></p:nvPr></p:nvSpPr><p:spPr/>` +
  `<p:txBody><a:bodyPr/><a:lstStyle/><a:p><a:endParaRPr lang="en-US"/></a:p></p:txBody></p:sp>`
/** A title and a content, both as the master has them. */
const LAYOUT =
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<p:sldLayout${declaredPrefixes('a r p')} type="obj">` +
  `<p:cSld name="Title and Content"><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr>` +
  `<p:grpSpPr/>${placeholder(2, 'Title', 'type="title"')}${placeholder(3, 'Content', 'idx="1"')}</p:spTree></p:cSld>` +
  `<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sldLayout>`

/** Other programs show nothing of slides without a layout: those that lost theirs get one that has all from the master. */
export function replaceLostLayouts(editor: PackageEditor): void {
  const [master] = editor.paths(/(?:^|\/)slideMasters\/[^/]+\.xml$/i)
  const slides = editor
    .paths(/(?:^|\/)slides\/[^/]+\.xml$/i)
    .filter((slide) => editor.relatedPart(slide, 'slideLayout') === undefined)
  if (master === undefined || slides.length === 0) return
  // Before the new one, which may get the id of a lost one.
  const known = editor.relationshipsOf(master, 'slideLayout').map(([one]) => one)
  const path = editor.freePath('ppt/slideLayouts/slideLayout%.xml')
  editor.add({ path, contentType: SLIDE_LAYOUT, content: LAYOUT })
  editor.relate(path, 'slideMaster', master)
  const id = editor.relate(master, 'slideLayout', path)
  for (const slide of slides) editor.relate(slide, 'slideLayout', path)

  const text = editor.text(master) ?? ''
  const listed = Array.from(text.matchAll(/<p:sldLayoutId\s[^>]*?r:id="([^"]+)"[^>]*\/>/g))
  const kept = listed.flatMap(([entry, one]) => (known.includes(one!) ? entry : []))
  const entry = `<p:sldLayoutId id="${LIST_ID}"${declaredPrefixes('r')} r:id="${id}"/>`
  const list = `<p:sldLayoutIdLst>${kept.join('')}${entry}</p:sldLayoutIdLst>`
  const bare = text.replace(/<p:sldLayoutIdLst\s*(?:\/>|>.*?<\/p:sldLayoutIdLst>)/s, '')
  editor.write(
    master,
    bare.replace(/<p:clrMap\s[^>]*?(?:\/>|>.*?<\/p:clrMap>)/s, (map) => map + list),
  )
}
