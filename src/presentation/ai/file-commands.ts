/*
 * Makes the files inside a presentation's package available as commands. The write commands only
 * declare their arguments; `fileMutationOf` turns such a command into a mutation and leaves
 * applying it to its caller. The read commands look into the package as it would be saved now,
 * which is unzipped once for each revision and shared between them. `picture.export` goes another
 * way: it finds the element in the deck and takes its bytes from its data URL or from the opened
 * file. Bytes that leave as a file go through `deliver`, which creates a resource and hands it
 * over in the wanted manner.
 */
import {
  type AiCommand,
  type AiCommandInput,
  aiError,
  type AiReadCall,
  aiReadCommand,
  aiWriteCommand,
  type AiSchemaRecord,
  deliverAiOutputResource,
} from '@/core/ai'
import { decodeXmlBytes, parseDataUrl, readZip, type ZipEntry } from '@/ooxml'
import type { PptxDocument, PptxFileMutation, PptxPictureSource } from '../model'
import type { PresentationAiContext } from './read-commands'

type Call = AiReadCall<PresentationAiContext>

/** Where the bytes behind a presentation come from. */
export interface FileReader {
  /** The presentation as it would be saved now. */
  readonly getBytes: (() => Uint8Array) | undefined
  /** A part of the opened file. */
  readonly readPart: ((source: PptxPictureSource) => Uint8Array | undefined) | undefined
}

const name: AiSchemaRecord = { type: 'string', minLength: 1 }
const delivery: AiSchemaRecord = { enum: ['handle', 'hostPath', 'clipboard'] }

/**
 * Extensions that `package.file.read` decodes as text. Anything else, an svg included, is pointed
 * to `package.file.export`.
 */
const TEXTS: ReadonlySet<string> = new Set(['xml', 'rels', 'vml', 'json', 'txt'])
/**
 * Types for exported blobs; an extension that isn't listed becomes `application/octet-stream`.
 */
const TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  xml: 'application/xml',
  rels: 'application/xml',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
}
/**
 * The slash in the class keeps a dot in a folder's name from counting: `a.b/c` gives `bin`, while
 * `_rels/.rels` gives `rels` and `image1.PNG` gives `png`.
 */
const extensionOf = (path: string) => /\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? 'bin'
/**
 * `Uint8Array.from` copies the bytes into a buffer of their own, so the blob gets just these bytes
 * even when they are a view into a larger buffer.
 */
const blobOf = (bytes: Uint8Array, path: string) =>
  new Blob([Uint8Array.from(bytes)], { type: TYPES[extensionOf(path)] ?? 'application/octet-stream' })

const path: AiSchemaRecord = { ...name, description: 'Path of the file in the package, such as "customXml/item1.xml".' }
/**
 * `satisfies` checks the entries but keeps their exact keys, so `content.content` and
 * `content.encoding` below are known to exist.
 */
const content = {
  content: { type: 'string', description: 'The whole file: its text, or its bytes as base64.' },
  encoding: { enum: ['utf8', 'base64'], description: 'How the content is given; utf8 by default.' },
} satisfies Readonly<Record<string, AiSchemaRecord>>
const KEPT =
  'Edits of slides are kept: the file is laid over the presentation as it would be saved now, and the slides are read from there.'

/** The commands by which connected applications write files inside a presentation. Each is a step of its own. */
export function presentationFileWrites(changeFile: unknown): AiCommand[] {
  // As these can't share a batch, `fileMutationOf` may name command 0 in all of its errors.
  const shared = {
    group: 'package',
    batchable: false,
    // Only the presence of `changeFile` matters here; it is never called. A returned text is the
    // reason why the command can't be used.
    unavailable: () => (changeFile ? undefined : 'PPTX package files cannot be written in this Host.'),
  }
  return [
    aiWriteCommand('package.file.add', {
      ...shared,
      title: 'Add part',
      description: `Add a file to the package. ${KEPT}`,
      required: { path, content: content.content },
      optional: { encoding: content.encoding },
    }),
    aiWriteCommand('package.file.write', {
      ...shared,
      title: 'Write part',
      description: `Replace a file of the package, such as the markup of a slide. ${KEPT}`,
      required: { path, content: content.content },
      optional: { encoding: content.encoding },
    }),
    aiWriteCommand('package.file.delete', {
      ...shared,
      title: 'Delete part',
      description: 'Delete a file of the package. One that others refer to stays, unless the policy says otherwise.',
      required: { path },
      optional: {
        referencePolicy: {
          enum: ['require-unreferenced', 'orphan-cleanup', 'none'],
          description:
            'require-unreferenced by default; orphan-cleanup also removes the relationships to the file, unless markup still names them, and what only the file used; none leaves them.',
        },
        unsafeReason: { type: 'string', description: 'Why a file is deleted with the policy none.' },
      },
    }),
  ]
}

/** What a write of a file does; nothing for other commands. */
export function fileMutationOf(command: AiCommandInput): PptxFileMutation | undefined {
  const refuse = (message: string) => aiError('InvalidArgument', message, { commandIndex: 0 })
  // The cast checks nothing at run time. It relies on the schemas above, and `content` is in fact
  // missing for a deletion, which returns before `given` is used.
  const {
    type,
    path: at,
    content: given,
    encoding,
    referencePolicy,
    unsafeReason,
  } = command as AiCommandInput & {
    readonly path: string
    readonly content: string
    readonly encoding?: string
    readonly referencePolicy?: 'require-unreferenced' | 'orphan-cleanup' | 'none'
    readonly unsafeReason?: string
  }
  if (type === 'package.file.delete') {
    // A reason of nothing but spaces is trimmed away and refused like a missing one. The reason is
    // only demanded here, it doesn't go into the mutation.
    if (referencePolicy === 'none' && !unsafeReason?.trim()) {
      throw refuse('Forced PPTX package deletion requires a non-empty unsafeReason')
    }
    // A policy that wasn't given stays out of the mutation, so that the default is chosen where
    // the file is deleted.
    return { kind: 'delete', path: at, ...(referencePolicy && { referencePolicy }) }
  }
  // Not an error: callers may pass any command and learn from `undefined` that it writes no file.
  if (type !== 'package.file.add' && type !== 'package.file.write') return undefined
  const operation = type === 'package.file.add' ? 'add' : 'write'
  // Anything but `base64`, also no encoding at all, means that the content is text.
  if (encoding !== 'base64') return { kind: 'upsert', operation, path: at, bytes: new TextEncoder().encode(given) }
  // Base64 is often wrapped into lines, so white space goes before the length is checked.
  const base64 = given.replaceAll(/\s/g, '')
  // `\w` covers letters and digits but also the underscore, which standard base64 lacks, hence the
  // separate test. `QUJDRA==` has 8 characters and passes, `QUJDRA` has 6 and is refused. Empty
  // content passes and makes an empty file.
  if (base64.length % 4 || !/^[\w+/]*={0,2}$/.test(base64) || base64.includes('_')) {
    throw refuse('PPTX package base64 content is invalid')
  }
  // Passed on still encoded; a mutation carries either `bytes` or `base64`, never both.
  return { kind: 'upsert', operation, path: at, base64 }
}

/** The commands by which connected applications read the files inside a presentation. */
export function presentationFileCommands(
  getDeck: () => PptxDocument,
  getRevision: () => number,
  { getBytes, readPart }: FileReader,
): AiCommand<PresentationAiContext>[] {
  const read = aiReadCommand<PresentationAiContext>
  // The package of the latest revision that was asked for. Saving and unzipping for each command
  // would repeat the same work while nothing changes.
  let known: { readonly revision: number; readonly entries: ReadonlyMap<string, ZipEntry> } | undefined
  const entries = () => {
    const revision = getRevision()
    // The first call always reads, as `undefined` equals no revision. The `!` leans on
    // `unlessFile`, which declares the commands that come here unavailable without `getBytes`.
    if (known?.revision !== revision) known = { revision, entries: readZip(getBytes!()) }
    return known.entries
  }
  const entryOf = ({ path }: AiCommandInput, { commandIndex }: Call) => {
    // Names in the package have no leading slash, so `/ppt/presentation.xml` is found as
    // `ppt/presentation.xml`. Upper and lower case must match.
    const entry = entries().get(String(path).replace(/^\//, ''))
    if (entry) return entry
    const place = { commandIndex, path: `commands[${commandIndex}].path` }
    throw aiError('InvalidArgument', `PPTX package part not found: ${String(path)}`, place)
  }
  // The default also covers commands that leave out `delivery`, as their value arrives as
  // `undefined`.
  const deliver = async (call: Call, blob: Blob, path: string, wanted: unknown = 'handle') => {
    const made = await call.resources.create(blob, { extension: extensionOf(path) })
    return deliverAiOutputResource(call.resources, made, wanted, call.context)
  }
  const unlessFile = () => (getBytes ? undefined : 'PPTX binary package export is unavailable in this Host.')

  return [
    read('package.files.list', {
      group: 'package',
      title: 'List parts',
      description: 'The parts of the file that the presentation would be saved as.',
      unavailable: unlessFile,
      // Names and sizes come from the entries themselves; no part's bytes are asked for.
      run: () => ({ files: Array.from(entries().values(), ({ name: path, size }) => ({ path, size })) }),
    }),
    read('package.file.read', {
      group: 'package',
      title: 'Read part',
      description: 'The text of a part of the file, such as its markup.',
      required: { path: name },
      unavailable: unlessFile,
      run(command, call) {
        const entry = entryOf(command, call)
        // The entry's own name goes into the answer, without the slash that the command may have
        // had.
        const path = entry.name
        // Decided by the extension alone, before the bytes are fetched, so binary data is never
        // decoded into garbled text.
        if (!TEXTS.has(extensionOf(path))) {
          const message = `${path} holds no text. Use package.file.export for binary parts.`
          throw aiError('NotSupported', message, { commandIndex: call.commandIndex })
        }
        return { path, content: decodeXmlBytes(entry.bytes()), size: entry.size }
      },
    }),
    read('package.file.export', {
      group: 'package',
      title: 'Export part',
      description: 'Any part of the file, such as a sound, as a file of its own.',
      required: { path: name },
      optional: { delivery },
      unavailable: unlessFile,
      async run(command, call) {
        const entry = entryOf(command, call)
        const { name: path, size } = entry
        if (size === 0) throw aiError('UnsupportedResourceType', `PPTX package part ${path} is empty or unavailable.`)
        return { path, resource: await deliver(call, blobOf(entry.bytes(), path), path, command.delivery) }
      },
    }),
    read('picture.export', {
      group: 'render',
      title: 'Export picture',
      description: 'A picture of a slide as it is in the file, without crops and effects.',
      required: { slideId: name, elementId: name },
      optional: { delivery },
      // Asks for `readPart` instead of `getBytes`, since the picture comes from the opened file
      // and not from the one that would be saved.
      unavailable: () => (readPart ? undefined : 'PPTX image export is unavailable in this Host.'),
      async run({ slideId, elementId, delivery: wanted }, call) {
        const slide = getDeck().slides.find(({ id }) => id === slideId)
        const element = slide?.elements.find(({ id }) => id === elementId)
        const { commandIndex } = call
        // A missing slide, a missing element and an element of another type all end here, because
        // the optional chaining turns the first two into `undefined`.
        if (element?.type !== 'image') {
          const message = `PPTX image element not found: ${String(slideId)}/${String(elementId)}`
          throw aiError('InvalidArgument', message, { commandIndex })
        }
        // A picture that carries its bytes as a data URL doesn't need the opened file, and these
        // bytes go first.
        const given = element.src?.startsWith('data:') ? parseDataUrl(element.src) : undefined
        const bytes = given?.bytes ?? readPart!(element)
        // Without a path in the package a name is made from the media type: `image/jpeg` gives
        // `picture.jpg`. Its extension then decides the type of the blob and the extension of the
        // resource.
        const path = element.mediaPath ?? `picture.${given?.mediaType.split('/')[1]?.replace('jpeg', 'jpg') ?? 'bin'}`
        if (!bytes)
          throw aiError('UnsupportedResourceType', `The picture ${path} is missing in the file.`, { commandIndex })
        return { slideId, elementId, resource: await deliver(call, blobOf(bytes, path), path, wanted) }
      },
    }),
  ]
}
