/*
 * Turns a wanted run style into attributes and children of run properties and writes as little as
 * possible. writeRunStyle compares the style that the node shows now with the wanted one; where
 * the wanted value is what the node would inherit anyway, the node's own is taken away instead of
 * written. Links come first, because the fill step looks for the click link in the node to mark
 * that it keeps its colour. writeLinks also serves other holders, which pass their own element
 * names.
 */
import { declaredPrefixes, tag } from '@/ooxml'
import { keepWantedFill } from '@/graphics/colour'
import { isEqual } from '@/schema'
import { isLinked, type PptxLetterPaint, type PptxLinks, type PptxRunStyle } from '@/presentation/model'
import { RUN_ATTRIBUTES, writtenUnderline } from '../text/run-attributes'
import { readLinks, readRunStyle, shownStyle } from '../text/run-style'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { colorXml, effectsXml, gradientXml, lineXml } from './markup'
import type { PartWriter } from './part-writer'

/**
 * All the kinds of fill that a run can have. A new one replaces whichever is there, since only one
 * may stand.
 */
const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill']
const FACES = [
  ['fontFamily', 'a:latin'],
  ['eastAsianFontFamily', 'a:ea'],
  ['complexFontFamily', 'a:cs'],
  ['symbolFontFamily', 'a:sym'],
] as const

const SLIDE_JUMP = 'ppaction://hlinksldjump'
/**
 * A scheme such as 'mailto:' makes an address; slide ids and part paths like
 * 'ppt/slides/slide3.xml' have none.
 */
const isAddress = (target: string) => /^[a-z][a-z\d+.-]*:/i.test(target)

function linkElement(
  name: string,
  target: string | undefined,
  action: string | undefined,
  tooltip: string | undefined,
  part: PartWriter,
): EditableElement | undefined {
  if (target === undefined && action === undefined) return undefined
  const { editor, slidePaths } = part.save
  // A target without a scheme may be a slide's id, which the map turns into a path, or a path
  // already.
  const path = target !== undefined && !isAddress(target) ? (slidePaths.get(target) ?? target) : undefined
  // A path from the map counts even before its part is written, so links to new slides work. A
  // target that isn't in the map has to exist in the package.
  const isSlide = path !== undefined && (path !== target || editor.has(path))
  const jump = action ?? (isSlide ? SLIDE_JUMP : undefined)
  // A slide that is gone leads nowhere, as other programs write it.
  const isLost = target === undefined || (path !== undefined && !isSlide && jump === SLIDE_JUMP)
  // An action without a target needs no relationship and gets an empty id. What is neither a slide
  // nor lost becomes an external target, and that includes a relative file name without a scheme.
  const id = isLost ? '' : isSlide ? part.relate('slide', path) : part.relate('hyperlink', target, true)
  // Only a jump to a slide is turned into no action; other actions without a target, such as going
  // to the next slide, stay as they are.
  const written = isLost && jump === SLIDE_JUMP ? 'ppaction://noaction' : jump
  return newElement(name, { 'r:id': id, ...(written && { action: written }), ...(tooltip && { tooltip }) })
}

/** Writes the links of run properties, or of an element's names. */
export function writeLinks(
  holder: EditableElement,
  wanted: PptxLinks,
  names: { readonly click: string; readonly hover: string },
  part: PartWriter,
): void {
  const now = readLinks(holder.child(names.click), holder.child(names.hover), part.scope.part)
  // The element is made by a callback because linkElement adds relationships to the part. An
  // unchanged link must not get another one. An undefined result removes the link.
  const put = (name: string, isSame: boolean, next: () => EditableElement | undefined) => {
    if (isSame) return
    const element = next()
    if (element) holder.put(element)
    else holder.remove(name)
  }
  const { hyperlink, hyperlinkAction, hyperlinkTooltip, hoverHyperlink, hoverHyperlinkAction, hoverHyperlinkTooltip } =
    wanted
  put(
    names.click,
    now.hyperlink === hyperlink && now.hyperlinkAction === hyperlinkAction && now.hyperlinkTooltip === hyperlinkTooltip,
    () => linkElement(names.click, hyperlink, hyperlinkAction, hyperlinkTooltip, part),
  )
  put(
    names.hover,
    now.hoverHyperlink === hoverHyperlink &&
      now.hoverHyperlinkAction === hoverHyperlinkAction &&
      now.hoverHyperlinkTooltip === hoverHyperlinkTooltip,
    () => linkElement(names.hover, hoverHyperlink, hoverHyperlinkAction, hoverHyperlinkTooltip, part),
  )
}

/**
 * The theme reference behind a value. Two equal colours or fonts still differ if just one of them
 * follows the theme, so comparisons look at both.
 */
const refOf = (style: PptxRunStyle, field: string) => style.themeRefs?.[field]

/** Makes run properties say what a style says; what is inherited isn't written. `inherited` is what readers start from. */
export function writeRunStyle(
  node: EditableElement,
  wanted: PptxRunStyle,
  inherited: PptxRunStyle,
  part: PartWriter,
): void {
  writeLinks(node, wanted, { click: 'a:hlinkClick', hover: 'a:hlinkMouseOver' }, part)
  const now = shownStyle(readRunStyle(node, inherited, part.scope))
  const below = shownStyle(inherited)
  for (const { field, attribute, write, off } of RUN_ATTRIBUTES) {
    const value = wanted[field]
    if (isEqual(now[field], value)) continue
    // Equal to the inherited value: the node's own attribute goes. If nothing is wanted but
    // something is inherited, the attribute's off value has to be written, because silence would
    // let the inherited one through.
    if (isEqual(below[field], value)) node.set(attribute, undefined)
    else if (value === undefined) node.set(attribute, off || undefined)
    else node.set(attribute, write(value as never))
  }
  // Links are underlined without saying so, hence an undefined underline on a link means no
  // attribute at all.
  const isUnderlinedLink = isLinked(wanted) && wanted.underline === undefined
  if (isUnderlinedLink) node.set('u', undefined)
  else if (now.underline !== wanted.underline || now.underlineStyle !== wanted.underlineStyle) {
    // A link can't rely on inheritance here: if it isn't to be underlined, it must say 'none',
    // even where the text around it has no underline either.
    const isInherited = below.underline === wanted.underline && below.underlineStyle === wanted.underlineStyle
    if (isInherited && !isLinked(wanted)) node.set('u', undefined)
    else node.set('u', wanted.underline ? writtenUnderline(wanted.underlineStyle) : 'none')
  }
  writeRunFill(node, wanted, now, below)
  if (!isEqual(now.wantedPaint, wanted.wantedPaint)) {
    keepWantedFill(node, wanted.wantedPaint && letterFill(wanted.wantedPaint).write())
  }
  for (const [field, name] of FACES) {
    if (now[field] === wanted[field] && refOf(now, field) === refOf(wanted, field)) continue
    // The reference goes before the resolved name, so the text keeps following the theme when its
    // fonts change.
    const typeface = refOf(wanted, field) ?? wanted[field]
    if (typeface === undefined || (below[field] === wanted[field] && refOf(below, field) === refOf(wanted, field))) {
      node.remove(name)
    } else node.put(newElement(name, { typeface }))
  }
  if (now.highlight !== wanted.highlight) {
    if (wanted.highlight === undefined) node.remove('a:highlight')
    else node.put(fragment(`<a:highlight>${colorXml(wanted.highlight, refOf(wanted, 'highlight'))}</a:highlight>`))
  }
  if (now.underlineColor !== wanted.underlineColor) {
    // Both say how the underline is painted, as the text or with a fill of its own, so neither may
    // stay beside a new colour.
    node.remove('a:uFillTx', 'a:uFill')
    if (wanted.underlineColor) {
      node.put(
        fragment(
          `<a:uFill><a:solidFill>${colorXml(wanted.underlineColor, refOf(wanted, 'underlineColor'))}</a:solidFill></a:uFill>`,
        ),
      )
    }
  }
  if (!isEqual(now.outline, wanted.outline)) {
    // Without a wanted outline there are two cases: an inherited one is covered by a line without
    // fill, and otherwise the element is simply removed.
    const { outline } = wanted
    if (outline)
      node.put(fragment(lineXml('a:ln', outline as Parameters<typeof lineXml>[1], wanted.themeRefs, 'outline')))
    else if (below.outline) node.put(fragment('<a:ln><a:noFill/></a:ln>'))
    else node.remove('a:ln')
  }
  // The four effects share one a:effectLst, so a change to one writes all of them again. If none
  // is wanted but some are inherited, the list is still written, to cover those.
  const effects = ['shadow', 'glow', 'softEdge', 'reflection'] as const
  if (effects.some((field) => !isEqual(now[field], wanted[field]))) {
    const has = effects.some((field) => wanted[field] !== undefined)
    if (has || effects.some((field) => below[field] !== undefined))
      node.put(fragment(effectsXml(wanted, wanted.themeRefs)))
    else node.remove('a:effectLst')
  }
}

function writeRunFill(node: EditableElement, wanted: PptxRunStyle, now: PptxRunStyle, below: PptxRunStyle): void {
  const isSame = (one: PptxRunStyle) =>
    one.color === wanted.color &&
    refOf(one, 'color') === refOf(wanted, 'color') &&
    isEqual(one.fillGradient, wanted.fillGradient)
  const isLink = isLinked(wanted)
  if (isSame(now)) {
    // The colour shown is right already, but a link can carry another one in its fill that isn't
    // shown while it is a link. Only that colour is exchanged, without the mark that would make
    // the link use it.
    const { unlinkedColor: color } = wanted
    if (!isLink || color === undefined || color === now.unlinkedColor) return
    node.remove(...FILLS)
    // letterFill looks for the reference under 'color', so it is handed over by that name.
    const ref = refOf(wanted, 'unlinkedColor')
    node.insert(letterFill({ color, ...(ref !== undefined && { themeRefs: { color: ref } }) }))
    return
  }
  node.remove(...FILLS)
  // With its own fill gone, plain text falls back to the inherited one, which is enough if that is
  // the wanted one. A link would fall back to the theme's link colour instead and needs the fill
  // spelled out.
  if ((isSame(below) && !isLink) || wanted.color === undefined) return
  const { name } = node.insert(letterFill(wanted))
  // Links are painted in the theme's colour unless they say that they aren't.
  const link = name === 'a:solidFill' && node.child('a:hlinkClick')
  // An extension list that the link already has is left as it is.
  if (link && !link.child('a:extLst')) link.put(fragment(KEEPS_COLOR))
}

/**
 * A gradient goes before a colour. A missing colour gives an explicit empty fill, so callers that
 * want inheritance must not insert the result.
 */
export function letterFill({ color, fillGradient, themeRefs }: PptxLetterPaint): EditableElement {
  if (fillGradient) return fragment(gradientXml(fillGradient, themeRefs, 'fillGradient'))
  if (color === undefined || color === 'transparent') return newElement('a:noFill')
  return fragment(`<a:solidFill>${colorXml(color, themeRefs?.color)}</a:solidFill>`)
}

/**
 * The value "tx" makes a link take the colour of its text. The prefix is declared on the element
 * itself, so the part around it needn't know it.
 */
const KEEPS_COLOR = `<a:extLst>${tag(
  'a:ext',
  { uri: '{A12FA001-AC4F-418D-AE19-62706E023703}' },
  `<ahyp:hlinkClr${declaredPrefixes('ahyp')} val="tx"/>`,
)}</a:extLst>`
