/*
 * Reads picture nodes as images, or as media when their non-visual properties name a film or
 * sound. `readPictureElement` first builds what both share, then lets `readMedia` decide, and goes
 * on to the image members only if that gives nothing. Relationship ids are resolved against the
 * part of the scope, which yields a path inside the package or the target of a link.
 */
import type { PptxElement, PptxMediaElement } from '@/presentation/model'
import { readPicture, readPictureEffects, readRect } from '../drawing/fill'
import { childNamed, childOf, defined, extensionOf, findIn, numberOf, type XmlElement } from '../xml/element'
import { mediaLength } from '../media-length'
import type { ElementContext } from './element-context'
import { nonVisualOf } from './facts'
import { readShapeLook } from './look'
import type { DeckSource } from './scope'
import { readOutline } from './shape'
import type { SourcePart } from './source-part'

/**
 * Does two jobs: its keys tell which child marks a picture as media, and its values give the kind.
 */
const MEDIA: Readonly<Record<string, PptxMediaElement['kind']>> = {
  'a:videoFile': 'video',
  'a:quickTimeFile': 'video',
  'a:audioFile': 'audio',
  'a:wavAudioFile': 'audio',
  'a:audioCd': 'audio',
}

/** A part by one of its relationships: where it is, or the address of a linked one. */
export function mediaTarget(
  part: SourcePart,
  relId: string | undefined,
): { readonly mediaPath?: string; readonly src?: string; readonly linkTarget?: string } {
  const relationship = part.relationships.get(relId ?? '')
  if (!relationship) return {}
  // Every external target is reported as `linkTarget`, but only http and https ones also as `src`;
  // a link to a local file therefore has no `src`.
  return defined({
    mediaPath: relationship.partPath,
    src: relationship.isExternal && /^https?:/i.test(relationship.target) ? relationship.target : undefined,
    linkTarget: relationship.isExternal ? relationship.target : undefined,
  })
}

/** The picture that older programs show for what they don't know. */
export const pictureInstead = (fallback: XmlElement | undefined): string | undefined =>
  findIn(childNamed(fallback, 'pic'), 'p:blipFill', 'a:blip')?.attributes['r:embed']

export function readPictureElement(node: XmlElement, context: ElementContext): PptxElement {
  const { scope, base, inherited } = context
  const sources = [node, ...inherited]
  // Nearest first, as `readShapeLook` expects; sources without `spPr` drop out.
  const properties = sources.map((one) => childNamed(one, 'spPr')).filter((one) => one !== undefined)
  const fill = childNamed(node, 'blipFill')
  const blip = childOf(fill, 'a:blip')
  const { fill: shapeFill, ...look } = readShapeLook(properties, childNamed(node, 'style'), scope)
  // Spread order matters: the look comes after the base and outline, so its members win where
  // names meet.
  const common = {
    ...base,
    ...readOutline(properties, base.width, base.height),
    ...look,
    ...(shapeFill !== undefined && { fill: shapeFill }),
    ...defined({
      crop: readRect(childOf(fill, 'a:srcRect')),
      fillRect: readRect(findIn(fill, 'a:stretch', 'a:fillRect')),
      imageEffects: readPictureEffects(blip, scope),
    }),
  }
  // Must come before the image members, because a media node also has a blip, which then serves as
  // the poster.
  const media = readMedia(node, common, blip, context)
  if (media) return media
  const { part } = scope
  // An embedded picture wins over a linked one. `||` lets an empty `r:embed` fall through to the
  // link and turns an empty link into undefined.
  const relId = blip?.attributes['r:embed'] || blip?.attributes['r:link'] || undefined
  const svg = extensionOf(blip, 'asvg:svgBlip')?.attributes
  const svgRelId = svg?.['r:embed'] ?? svg?.['r:link']
  const layer = findIn(extensionOf(blip, 'a14:imgProps'), 'a14:imgLayer')?.attributes['r:embed']
  const layerRelationship = part.relationships.get(layer ?? '')
  return {
    ...common,
    type: 'image',
    ...defined({
      ...readPicture(blip, part),
      linkTarget: mediaTarget(part, relId).linkTarget,
      svgRelId,
      svgSourceMode: svg ? (svg['r:embed'] ? ('embed' as const) : ('link' as const)) : undefined,
      svgPath: part.relationships.get(svgRelId ?? '')?.partPath,
      imageLayerRelId: layer,
      imageLayerSourceMode: layer ? ('embed' as const) : undefined,
      imageLayerPath: layerRelationship?.partPath,
      imageLayerRelType: layerRelationship?.type,
    }),
  }
}

/** Longer films are only read while they play. */
const MOST_BYTES = 2 ** 28

/** Files say how much is left out at the end, records where that begins. */
function endWithout(rest: number | undefined, path: string | undefined, { file }: DeckSource): number | undefined {
  // The file is looked up only when something is cut off; a `rest` of 0 or undefined needs no
  // length.
  const entry = rest && path ? file.get(path) : undefined
  // The size is checked before `bytes()`, so that a file above 2 ** 28 bytes, or 256 MiB, isn't
  // loaded just to find its end.
  const length = entry && entry.size <= MOST_BYTES ? mediaLength(entry.bytes()) : undefined
  // A length of 10000 with 2500 left out ends at 7500. The result is at least 1, even when the cut
  // is longer than the film. `rest` is set here, as otherwise there would be no length.
  return length === undefined ? undefined : Math.max(1, Math.round(length - rest!))
}

function readMedia(
  node: XmlElement,
  common: Omit<PptxMediaElement, 'type' | 'kind'>,
  blip: XmlElement | undefined,
  { scope: { part, deck } }: ElementContext,
): PptxMediaElement | undefined {
  const facts = childNamed(nonVisualOf(node), 'nvPr')
  const file = facts?.children.find(({ name }) => name in MEDIA)
  if (!file) return undefined
  // Films are linked from the marker element, while a `a:wavAudioFile` embeds its sound, so both
  // attributes are tried.
  const linkId = file.attributes['r:link'] ?? file.attributes['r:embed']
  const extension = extensionOf(facts, 'p14:media')
  const embedId = extension?.attributes['r:embed']
  // The id in the `p14:media` extension wins, and the older marker's id is then kept as the
  // fallback.
  const relId = embedId ?? linkId
  const trim = childOf(extension, 'p14:trim')?.attributes
  const own = extensionOf(facts, 'quarnel:media')?.attributes
  const posterRelId = blip?.attributes['r:embed']
  const { mediaPath, src } = mediaTarget(part, relId)
  const isExternal = part.relationships.get(relId ?? '')?.isExternal
  // A recorded end in `own` comes first, and `??` then spares `endWithout` from reading the file.
  // A start of 0 is left out. The fallback members appear only when the extension supplied the
  // main id.
  return {
    ...common,
    type: 'media',
    kind: MEDIA[file.name]!,
    ...defined({
      relId,
      sourceMode: isExternal ? ('link' as const) : ('embed' as const),
      src,
      mediaPath,
      mediaType: mediaPath ? deck.file.contentType(mediaPath) || undefined : undefined,
      fallbackRelId: embedId ? linkId : undefined,
      fallbackSourceMode: embedId && linkId ? ('link' as const) : undefined,
      posterRelId,
      posterSourcePath: part.relationships.get(posterRelId ?? '')?.partPath,
      trimStartMs: numberOf(trim?.st) || undefined,
      trimEndMs: numberOf(own?.end) ?? endWithout(numberOf(trim?.end), mediaPath, deck),
      showControls: own?.controls === '0' ? false : undefined,
    }),
  }
}
