/*
 * Turns commands that name a picture by a path into ordinary edits that carry the picture as a
 * data URL. `pictureCommands` declares the two commands, which are available only with a resolver
 * from the host. `resolvePicture` checks the target, lets the resolver look up the path, and has
 * `dataUrlOf` check size and type before it builds the edit. It changes nothing itself, so when
 * any step throws there is simply no edit.
 */
import {
  type AiCommandInput,
  aiError,
  aiWriteCommand,
  type AiCommand,
  type AiResourceOptions,
  type AiResolvedResource,
  checkAiResolvedResource,
} from '@/core/ai'
import { toDataUrl } from '@/ooxml'
import type { EditorAction, PptxDocument } from '../model'

type Resolver = (request: object, context: unknown) => unknown

/**
 * 52,428,800 bytes. Both comparisons use `>`, so a picture of exactly this size still passes.
 */
const MOST_BYTES = 50 * 2 ** 20
const TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
}
const ACCEPTED = ['image/png', 'image/jpeg', 'image/gif']

/**
 * Anything but a function counts as no resolver, which makes the commands unavailable. The
 * function is later called apart from `options`, so it can't rely on `this`.
 */
export const resolverOf = (options: AiResourceOptions | undefined): Resolver | undefined =>
  typeof options?.resolveResource === 'function' ? (options.resolveResource as Resolver) : undefined

const name = { type: 'string', minLength: 1 } as const
const path = { ...name, description: 'Opaque Host-controlled file or resource path; never image bytes.' }
const place = { type: 'number' } as const
const size = { type: 'number', exclusiveMinimum: 0 } as const
const ALONE =
  'Send it as the only command in its execute call: path-backed commands cannot share a batch with any other command because host resolution is asynchronous.'

/** Pictures that the host reads, so that their bytes never travel in commands. */
export function pictureCommands(resolver: Resolver | undefined): AiCommand[] {
  const shared = {
    group: 'insert',
    batchable: false,
    unavailable: () => (resolver ? undefined : 'PPTX host resource resolution is not available'),
  }
  return [
    aiWriteCommand('picture.insertFromPath', {
      ...shared,
      title: 'Insert picture from host path',
      description: `Ask the host to resolve an opaque path, then embed the resolved picture on one slide. The editor never reads or fetches the path directly. ${ALONE}`,
      required: { slideId: name, path },
      optional: { id: name, x: place, y: place, width: size, height: size },
    }),
    aiWriteCommand('picture.replaceFromPath', {
      ...shared,
      title: 'Replace picture from host path',
      description: `Ask the host to resolve an opaque path, then replace an existing picture's embedded bytes without carrying binary content in the action. ${ALONE}`,
      required: { slideId: name, elementId: name, path },
    }),
  ]
}

/**
 * The index is fixed because these commands always come alone. With a field, the error also points
 * to it, as in `commands[0].slideId`.
 */
const refuse = (message: string, field?: string) =>
  aiError('InvalidArgument', message, { commandIndex: 0, ...(field && { path: `commands[0].${field}` }) })

/** The edit that a picture command stands for; other commands are edits themselves. */
export async function resolvePicture(
  command: AiCommandInput,
  deck: PptxDocument,
  resolver: Resolver,
  context: unknown,
): Promise<EditorAction> {
  // `path` is taken out here so that `fields`, which is spread into the `addImage` edit, doesn't
  // carry it along.
  const {
    type,
    path: from,
    ...fields
  } = command as AiCommandInput & {
    readonly path: string
    readonly slideId: string
    readonly elementId?: string
  }
  const { slideId, elementId } = fields
  // The target is checked before the host is asked, so a wrong id costs no lookup or download.
  const slide = deck.slides.find(({ id }) => id === slideId)
  if (!slide) throw refuse(`PPTX editor slide not found: ${slideId}`, 'slideId')
  const isNew = type === 'picture.insertFromPath'
  // Comparing the type refuses both an element that isn't there and one that isn't a picture. An
  // insertion has no element yet and skips this.
  if (!isNew && slide.elements.find(({ id }) => id === elementId)?.type !== 'image') {
    throw refuse(`PPTX editor image not found: ${slideId}/${elementId}`, 'elementId')
  }
  const operation = isNew ? 'insert' : 'replace'
  const request = { path: from, kind: 'image', operation, accept: ACCEPTED }
  const src = await dataUrlOf(checkAiResolvedResource(await resolver(request, context), refuse), from)
  return isNew
    ? ({ type: 'addImage', ...fields, src, sourceMode: 'embed' } as EditorAction)
    : { type: 'replaceImage', slideId, elementId: elementId!, src, sourceMode: 'embed' }
}

async function dataUrlOf(found: AiResolvedResource, from: string): Promise<string> {
  const tooLarge = () => aiError('LimitExceeded', 'Resolved AI resources are limited to 50 MB', { commandIndex: 0 })
  // A size that the host tells spares the download. It may be missing and then counts as 0, so the
  // real size is checked again below.
  if ((found.size ?? 0) > MOST_BYTES) throw tooLarge()
  const blob = found.blob ?? (await (await fetch(found.url!)).blob())
  if (blob.size > MOST_BYTES) throw tooLarge()
  // `photos/Quay.JPG` gives `jpg`. A name without a dot gives itself whole, which then isn't found
  // in `TYPES`.
  const extension = (found.fileName ?? from).split('.').at(-1)!.toLowerCase()
  // `||` and not `??`, since a blob of unknown type has an empty string there, which must fall
  // through to the extension.
  const mimeType = (found.mimeType || blob.type || TYPES[extension] || 'unknown').toLowerCase()
  if (!ACCEPTED.includes(mimeType)) throw refuse(`Unsupported PPTX image type: ${mimeType}`, 'path')
  return toDataUrl(new Uint8Array(await blob.arrayBuffer()), mimeType)
}
