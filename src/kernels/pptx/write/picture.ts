/*
 * Brings the markup of a picture or film node in line with the wanted element and leaves alone
 * what the file already says. Both exported writers settle the media relationship through the part
 * writer first, then hand the node to writeFrame for crop, stretch and effects. They meet in the
 * blip inside the node's blipFill, which blipFillOf creates where it is missing. For a film that
 * blip holds the poster, while the film itself hangs on the p:nvPr element and its extensions.
 */
import { tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PptxImageElement, PptxMediaElement } from '@/presentation/model'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { mediaLength } from '../media-length'
import { childOf, extensionOf } from '../xml/element'
import { extensionFor, removeExtension } from './extensions'
import { pictureEffectsXml, rectXml } from './markup'
import type { PartWriter } from './part-writer'

/**
 * Taken off the blip before new effects go in. Other children of the blip, such as a:extLst,
 * aren't named here and so survive a change of effects.
 */
const EFFECTS = ['a:alphaModFix', 'a:biLevel', 'a:blur', 'a:clrChange', 'a:duotone', 'a:grayscl', 'a:lum']

/** Points a blip at bytes: embedded or linked. */
function setBlip(blip: EditableElement, relationship: string): void {
  // The part writer marks a linked target by a prefix: 'link:rId5' becomes r:link="rId5" and
  // clears r:embed, while 'rId5' does the opposite. A blip thus never keeps the old reference
  // beside the new one.
  const isLink = relationship.startsWith('link:')
  blip.set('r:embed', isLink ? undefined : relationship)
  blip.set('r:link', isLink ? relationship.slice('link:'.length) : undefined)
}

function blipFillOf(node: EditableElement): EditableElement {
  // The fill takes the prefix of its node, so a 'p:pic' gets a 'p:blipFill'.
  const name = `${node.name.slice(0, node.name.indexOf(':'))}:blipFill`
  const fill = node.ensure(name)
  if (!fill.child('a:blip')) fill.insert(newElement('a:blip'))
  return fill
}

/** Crop, frame and effects, which pictures and films share. */
function writeFrame(
  node: EditableElement,
  wanted: PptxImageElement | PptxMediaElement,
  found: Partial<PptxImageElement | PptxMediaElement>,
): void {
  const fill = blipFillOf(node)
  if (!isEqual(found.crop, wanted.crop)) {
    if (wanted.crop) fill.put(fragment(rectXml('a:srcRect', wanted.crop)))
    else fill.remove('a:srcRect')
  }
  if (!isEqual(found.fillRect, wanted.fillRect)) {
    fill.ensure('a:stretch').put(fragment(rectXml('a:fillRect', wanted.fillRect)))
  }
  // A tiled fill counts as complete. Where there is neither tile nor stretch, the picture is
  // stretched over the whole frame.
  if (!fill.child('a:stretch') && !fill.child('a:tile')) fill.insert(fragment('<a:stretch><a:fillRect/></a:stretch>'))
  if (!isEqual(found.imageEffects, wanted.imageEffects)) {
    const blip = fill.child('a:blip')!
    blip.remove(...EFFECTS)
    // The a:blip around the effects is only a wrapper that gives the fragment a single root; its
    // children move over to the real blip.
    for (const one of fragment(`<a:blip>${pictureEffectsXml(wanted.imageEffects)}</a:blip>`).children) blip.insert(one)
  }
}

export function writeImage(
  node: EditableElement,
  wanted: PptxImageElement,
  found: Partial<PptxImageElement>,
  part: PartWriter,
): void {
  // A relationship id means something only within its own part: 'rId2' of another slide can name
  // another picture. So an element that comes from another part is related anew even if its id and
  // source match.
  const isSame =
    found.relId === wanted.relId &&
    found.src === wanted.src &&
    (wanted.sourcePath === undefined || wanted.sourcePath === part.path)
  if (!isSame) {
    const relationship = part.relateMedia(wanted)
    const blip = blipFillOf(node).child('a:blip')!
    if (relationship) {
      setBlip(blip, relationship)
      // A vector or layered form of the old picture would be shown in the place of the new one.
      if (wanted.svgRelId === undefined && found.svgRelId !== undefined) blip.remove('a:extLst')
    } else {
      // The blip stays as it was and saving goes on; the caller learns of the loss from the
      // diagnostics alone.
      part.save.diagnostics.push({
        code: 'unsupportedContent',
        message: `The picture "${wanted.name ?? wanted.id}" has no content that could be saved.`,
      })
    }
  }
  writeFrame(node, wanted, found)
}

/** The format knows controls only for all films of a file together. */
const OWN_EXTENSION = '{6B0C2C0E-3D57-4E5B-8F0B-0A4C9D1E7F52}'
const MEDIA_EXTENSION = '{DAA4B4D4-6D71-4841-9C94-3DE7FCFB9230}'
/**
 * An embedded film is related twice to the same part: by this type for p14:media, and by the kind
 * video or audio for the a:videoFile or a:audioFile element.
 */
const MEDIA_TYPE = 'http://schemas.microsoft.com/office/2007/relationships/media'
/** One black point, for films without a picture of their own. */
const BLACK =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR42mNgYGAAAAAEAAHI6uv5AAAAAElFTkSuQmCC'

/** Files say how much is left out at the end. */
function restAfter(endMs: number | undefined, media: EditableElement | undefined, part: PartWriter) {
  // Needs an end other than 0 and an embedded part whose length can be measured. Otherwise the
  // result is undefined, which writeMedia takes as "unknown", unlike 0.
  const path = endMs && part.relationships.get(media?.attributes['r:embed'] ?? '')?.partPath
  const length = path ? mediaLength(part.save.editor.bytes(path)!) : undefined
  // A film of 10000 ms that ends at 7500 gives 2500. An end beyond the film, say 12000, gives 0
  // and not a negative rest.
  return length && Math.max(0, Math.round(length - endMs!))
}

function setOwn(facts: EditableElement, name: 'controls' | 'end', value: string | undefined): void {
  const before = extensionOf(facts, 'quarnel:media')?.attributes ?? {}
  if (before[name] === value) return
  // Both facts are attributes of one element, so the other one has to be carried over: clearing
  // 'end' in { controls: '0', end: '7500' } leaves { controls: '0' }. The extension goes when its
  // last attribute does.
  const { [name]: _, ...others } = before
  const next = { ...others, ...(value !== undefined && { [name]: value }) }
  if (Object.keys(next).length === 0) return removeExtension(facts, OWN_EXTENSION)
  extensionFor(facts, OWN_EXTENSION).setChildren([newElement('quarnel:media', next)])
}

export function writeMedia(
  node: EditableElement,
  wanted: PptxMediaElement,
  found: Partial<PptxMediaElement>,
  part: PartWriter,
): void {
  const facts = node.children.find(({ name }) => name.endsWith(':nvPicPr'))?.ensure('p:nvPr')
  if (!facts) return
  // Unlike in writeImage, a missing relId counts as a difference, so a film that was never in the
  // file gets its relationships even though both ids are undefined.
  const isSame = found.relId === wanted.relId && found.src === wanted.src && found.relId !== undefined
  if (!isSame) {
    const file = wanted.kind === 'video' ? 'a:videoFile' : 'a:audioFile'
    const kind = wanted.kind === 'video' ? 'video' : 'audio'
    const embedded = part.relateMedia(wanted, MEDIA_TYPE)
    if (embedded && !embedded.startsWith('link:')) {
      const target = part.relationships.get(embedded)!.partPath!
      const link = part.relate(kind, target)
      facts.remove('a:videoFile', 'a:audioFile', 'a:wavAudioFile', 'a:quickTimeFile')
      facts.insert(newElement(file, { 'r:link': link }))
      // This list holds nothing but p14:media. That is why the trim and the controls below are
      // written again whenever isSame is false.
      facts.put(
        fragment(
          `<p:extLst>${tag('p:ext', { uri: MEDIA_EXTENSION }, tag('p14:media', { 'r:embed': embedded }))}</p:extLst>`,
        ),
      )
    } else if (wanted.src !== undefined) {
      // A film that isn't embedded is linked by its own address. With neither bytes nor a source,
      // the old references stay.
      facts.remove('a:videoFile', 'a:audioFile', 'a:wavAudioFile', 'a:quickTimeFile')
      facts.insert(newElement(file, { 'r:link': part.relate(kind, wanted.src, true) }))
    }
  }
  const media = extensionOf(facts, 'p14:media') as EditableElement | undefined
  const { trimStartMs, trimEndMs } = wanted
  const hasSameEnd = isSame && found.trimEndMs === trimEndMs
  if (!hasSameEnd || found.trimStartMs !== trimStartMs) {
    // An unchanged end is taken from the file as it stands, so a new start doesn't require
    // measuring the film again.
    const end = hasSameEnd ? childOf(media, 'p14:trim')?.attributes.end : restAfter(trimEndMs, media, part)
    if (trimStartMs || end) media?.put(fragment(tag('p14:trim', { st: trimStartMs, end: end || undefined })))
    else media?.remove('p14:trim')
    // Where nobody can tell how much that leaves out, the end itself stands among our own facts.
    if (!hasSameEnd) setOwn(facts, 'end', trimEndMs && end === undefined ? String(trimEndMs) : undefined)
  }
  // Only hidden controls are recorded; without the attribute they are shown.
  if (!isSame || found.showControls !== wanted.showControls) {
    setOwn(facts, 'controls', wanted.showControls === false ? '0' : undefined)
  }
  const blip = blipFillOf(node).child('a:blip')!
  if (wanted.posterSrc !== undefined && wanted.posterSrc !== found.posterSrc) {
    setBlip(blip, part.relateMedia({ src: wanted.posterSrc }) ?? '')
  } else if (!blip.attributes['r:embed']) {
    // The id is looked up in the part the element came from, so that part's path goes along where
    // it is known. If no poster comes of it, the black point takes its place.
    const poster = wanted.posterRelId
      ? part.relateMedia({
          relId: wanted.posterRelId,
          ...(wanted.sourcePath && { sourcePath: wanted.sourcePath }),
          ...(wanted.posterSourcePath && { mediaPath: wanted.posterSourcePath }),
        })
      : undefined
    setBlip(blip, poster ?? part.relateMedia({ src: BLACK })!)
  }
  writeFrame(node, wanted, found)
}
