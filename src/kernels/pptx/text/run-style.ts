/*
 * Merges the run properties of an element with the style it inherits into one flat style.
 * `readRunStyle` copies the base, drops what isn't inherited, then lays attributes, children, fill
 * and links over it in that order; `readOwnRunStyle` puts a cache keyed by markup in front of it.
 * Beside plain values a style carries `themeRefs`, so a step that replaces a themed value also
 * goes through `refer`. Styles keep switched-off values for whoever inherits them, until
 * `shownStyle` drops those for the records.
 */
import {
  isLinked,
  type PptxLetterPaint,
  type PptxLinks,
  type PptxRunStyle,
  type PptxTextOutline,
} from '@/presentation/model'
import { wantedFillOf } from '@/graphics/colour'
import { declaredPrefixes } from '@/ooxml'
import { readEffects } from '../drawing/effects'
import { fillElementOf, type ReadFill, readFill } from '../drawing/fill'
import { readLine } from '../drawing/line'
import { cached, type Scope } from '../read/scope'
import type { SourcePart } from '../read/source-part'
import { type Color, readColor } from '../theme/color'
import { isTypefaceReference, typefaceIn } from '../theme/typeface'
import { childOf, defined, extensionOf, parseElement, type XmlElement } from '../xml/element'
import { RUN_ATTRIBUTES, underlineStyleOf } from './run-attributes'

type Mutable<T> = { -readonly [Key in keyof T]: T[Key] }
type Style = Mutable<PptxRunStyle>

const rules = new Map(RUN_ATTRIBUTES.map((rule) => [rule.attribute, rule]))
/**
 * Fields that a run doesn't take from its base. `readRunStyle` deletes them from its copy first;
 * otherwise a run would keep the wanted paint of its base under a fill of its own.
 */
const ownFields = [
  ...RUN_ATTRIBUTES.filter(({ isOwn }) => isOwn).map(({ field }) => field),
  'wantedPaint',
  'unlinkedColor',
]

/** The typeface that a name such as "+mn-lt" means. */
export function themeTypeface(
  name: string | undefined,
  { theme }: Scope['inheritance'],
  language?: string,
): string | undefined {
  // An empty name becomes undefined, so that the `??` of callers goes on to the next choice.
  return name && isTypefaceReference(name) ? typefaceIn(theme.record, name, language) : name || undefined
}

/**
 * Tries the main language, then the alternate one. If the theme names no East Asian font, "+mn-ea"
 * finds nothing for "en-US", but with "ja-JP" as the alternate it gives the font for "Jpan".
 */
const scriptTypeface = (
  name: string | undefined,
  inheritance: Scope['inheritance'],
  { language, alternateLanguage }: PptxRunStyle,
) => themeTypeface(name, inheritance, language) ?? themeTypeface(name, inheritance, alternateLanguage)

/** The target of a link: an address, or the part that it leads to. */
export function readLinkTarget(element: XmlElement | undefined, part: SourcePart): string | undefined {
  const relationship = part.relationships.get(element?.attributes['r:id'] ?? '')
  return relationship && (relationship.partPath ?? (relationship.target || undefined))
}

/** The links in run properties or in those of an element. */
export function readLinks(click: XmlElement | undefined, hover: XmlElement | undefined, part: SourcePart): PptxLinks {
  if (!click && !hover) return {}
  return defined({
    hyperlink: readLinkTarget(click, part),
    hyperlinkAction: click?.attributes.action || undefined,
    hyperlinkTooltip: click?.attributes.tooltip || undefined,
    hoverHyperlink: readLinkTarget(hover, part),
    hoverHyperlinkAction: hover?.attributes.action || undefined,
    hoverHyperlinkTooltip: hover?.attributes.tooltip || undefined,
  })
}

const FACES = {
  'a:latin': 'fontFamily',
  'a:ea': 'eastAsianFontFamily',
  'a:cs': 'complexFontFamily',
  'a:sym': 'symbolFontFamily',
} as const

/** Puts the theme reference of a field in the place of the one before. */
function refer(style: Style, field: string, ref: string | undefined): void {
  const refs = style.themeRefs
  if (refs?.[field] === ref) return
  // The copy made in `readRunStyle` is shallow, so this object may still be the base's own. A new
  // one is built because a change in place would reach the base and the other runs that inherit
  // it.
  const { [field]: _, ...others } = refs ?? {}
  const next = ref === undefined ? others : { ...others, [field]: ref }
  if (Object.keys(next).length > 0) style.themeRefs = next
  else delete style.themeRefs
}

/**
 * Colour and reference change together: a colour without a reference clears the inherited one,
 * which would otherwise name a theme colour that isn't painted.
 */
const paint = (style: Style, { css, ref }: Color) => {
  style.color = css
  refer(style, 'color', ref)
}

function fillLetters(style: Style, { type, color, ref, gradient }: ReadFill): void {
  // Set for other fills too, so that a solid fill removes an inherited gradient. `color` still
  // gets a plain value below: the first stop of a gradient, or "transparent" where there is
  // neither colour nor gradient.
  style.fillGradient = gradient
  if (type === 'solid') paint(style, { css: color!, ...(ref && { ref }) })
  else if (gradient) paint(style, { css: gradient.stops[0]!.color })
  else paint(style, { css: 'transparent' })
}

function wantedElement(markup: string): XmlElement | undefined {
  try {
    // The markup is a fragment that may use the prefix "a" without declaring it, so a root that
    // declares it goes around it for parsing.
    return parseElement(`<f${declaredPrefixes('a')}>${markup}</f>`).children[0]
  } catch {
    return undefined // Another program cut it.
  }
}

/** The paint that somebody wants for letters or a bullet which have another one for their ground. */
export function readWantedPaint(properties: XmlElement, scope: Scope): PptxLetterPaint | undefined {
  const markup = wantedFillOf(properties)
  const fill = markup ? readFill(wantedElement(markup), scope) : undefined
  if (!fill) return undefined
  // Starting from an empty style, `fillLetters` leaves just the paint and its theme reference,
  // with nothing of the run around it.
  const style: Style = {}
  fillLetters(style, fill)
  return defined(style)
}

/** The style of a run in the scope's own part. Runs that are written alike share one. */
export function readOwnRunStyle(properties: XmlElement | undefined, base: PptxRunStyle, scope: Scope): PptxRunStyle {
  if (!properties) return base
  const { part, inheritance } = scope
  // Without source text or a place in it there is no markup to use as the key.
  if (part.source === undefined || properties.start < 0) return readRunStyle(properties, base, scope)
  const markup = part.source.slice(properties.start, properties.end)
  // Relationships mean something else in each part.
  if (markup.includes('r:')) return readRunStyle(properties, base, scope)
  // The map belongs to one inheritance and one base, since the same markup gives another style
  // over another base. Runs get the same object back, so nobody may change a returned style.
  const known = cached(inheritance, base, () => new Map<string, PptxRunStyle>())
  let style = known.get(markup)
  if (!style) known.set(markup, (style = readRunStyle(properties, base, scope)))
  return style
}

/**
 * The style of a run by its properties and what it inherits. Fields that are switched off are false, 0 or "none" in it,
 * so that they count for whoever inherits them; `shownStyle` leaves them out.
 */
export function readRunStyle(properties: XmlElement | undefined, base: PptxRunStyle, scope: Scope): PptxRunStyle {
  if (!properties) return base
  const { inheritance } = scope
  const style: Style = { ...base }
  const fields = style as Record<string, unknown>
  for (const field of ownFields) delete fields[field]
  // The loop above removes the field itself, but its theme reference is kept apart and has to go
  // separately.
  refer(style, 'unlinkedColor', undefined)
  for (const [name, value] of Object.entries(properties.attributes)) {
    const rule = rules.get(name)
    if (rule) fields[rule.field] = rule.read(value)
    else if (name === 'u') {
      // "none" is stored as false, not left out, so that it overrides an underline from the base.
      style.underline = value !== 'none'
      style.underlineStyle = underlineStyleOf(value)
    }
  }
  // Which of the theme's fonts is meant depends on the language.
  if (properties.attributes.lang !== undefined || properties.attributes.altLang !== undefined) {
    // The inherited typeface was found with the language of the base. `themeRefs` still has the
    // name behind it, such as "+mn-ea", so it can be looked up again, which has to wait until the
    // attributes are read.
    for (const face of ['eastAsianFontFamily', 'complexFontFamily'] as const) {
      const typeface = style.themeRefs?.[face]
      if (typeface) style[face] = scriptTypeface(typeface, inheritance, style)
    }
  }
  for (const child of properties.children) {
    const face = FACES[child.name as keyof typeof FACES]
    if (face) {
      const { typeface } = child.attributes
      const found = scriptTypeface(typeface, inheritance, style)
      // An unresolved Latin or symbol face leaves the inherited one in place. The other two are
      // cleared but keep their reference, so that a run further down with another language can
      // still resolve it.
      if (found === undefined && face !== 'eastAsianFontFamily' && face !== 'complexFontFamily') continue
      style[face] = found
      refer(style, face, typeface?.startsWith('+') ? typeface : undefined)
    } else if (child.name === 'a:highlight') {
      const color = readColor(child, inheritance.palette)
      style.highlight = color?.css
      refer(style, 'highlight', color?.ref)
    } else if (child.name === 'a:ln') {
      style.outline = readOutline(child, scope)
    } else if (child.name === 'a:effectLst') {
      const found = readEffects(child, scope)?.effects
      // All four are assigned even where undefined: an effect list replaces the inherited effects
      // as a whole, and an empty one removes them.
      Object.assign(style, {
        shadow: found?.shadow,
        glow: found?.glow,
        softEdge: found?.softEdge,
        reflection: found?.reflection,
      })
    } else if (child.name === 'a:uFill') {
      style.underlineColor = readColor(childOf(child, 'a:solidFill'), inheritance.palette)?.css
    } else if (child.name === 'a:uLn') {
      // A line without a colour keeps what an earlier `a:uFill` or the base gave.
      style.underlineColor = readLine([child], scope)?.line.color ?? style.underlineColor
    }
  }
  const fill = readFill(fillElementOf(properties), scope)
  if (fill) fillLetters(style, fill)
  const wanted = readWantedPaint(properties, scope)
  if (wanted) style.wantedPaint = wanted
  const click = childOf(properties, 'a:hlinkClick')
  const hover = childOf(properties, 'a:hlinkMouseOver')
  if (click || hover) {
    Object.assign(style, readLinks(click, hover, scope.part))
    if (click && (style.hyperlink ?? style.hyperlinkAction)) {
      const keepsColor = extensionOf(click, 'ahyp:hlinkClr')?.attributes.val === 'tx'
      if (!keepsColor) {
        // Has to come before the link colour overwrites `style.color`. Just a solid fill of the
        // run itself is remembered; an inherited colour still stands in the base.
        if (fill?.type === 'solid') {
          style.unlinkedColor = style.color
          refer(style, 'unlinkedColor', style.themeRefs?.color)
        }
        paint(style, linkColor(scope))
      }
      // A link without the attribute is underlined even if its base says false. An explicit "none"
      // stays false, and `shownStyle` passes that on.
      if (properties.attributes.u === undefined) {
        style.underline = true
        style.underlineStyle = 'solid'
      }
    }
  }
  return style
}

/** The theme's colour for links. */
export function linkColor({ inheritance: { palette } }: Scope): Color {
  const name = palette.isUsual ? 'hlink' : palette.slotOf('hlink')
  return { css: `#${palette.theme.colors[name] ?? '0000FF'}`, ref: `theme:${name}` }
}

function readOutline(element: XmlElement, scope: Scope): PptxTextOutline | undefined {
  const found = readLine([element], scope)
  if (!found) return undefined
  const { width, color, dash, cap, compound, join, miterLimit } = found.line
  return defined({ width, color, dash, cap, compound, join, miterLimit })
}

/**
 * Compared by identity, so objects such as an outline or a gradient are kept whatever they hold.
 */
const OFF: ReadonlySet<unknown> = new Set([undefined, false, 0, 'none', ''])

/**
 * Keyed by the style object: runs that share a style through the cache share its shown form too,
 * and entries go when the style does.
 */
const shown = new WeakMap<PptxRunStyle, PptxRunStyle>()

/** The style without what is switched off: the form in which records hold it. Links tell that they have no underline. */
export function shownStyle(style: PptxRunStyle): PptxRunStyle {
  let found = shown.get(style)
  if (found) return found
  const kept: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(style)) if (!OFF.has(value)) kept[field] = value
  if (style.underline === false && isLinked(style)) kept.underline = false
  // Frozen because the same object is handed to whoever asks for this style again.
  found = Object.freeze(kept) as PptxRunStyle
  shown.set(style, found)
  return found
}
