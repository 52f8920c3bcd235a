/*
 * Describes the commands of the image editor as data: what each does, what it takes and, for
 * reads, what it answers. Small schema builders are put together into the list imageCommands, from
 * which come both the lookup by type and the manifest for a caller. Batches are checked against
 * the same input schemas that the manifest shows, so a change here alters what is promised and
 * what is accepted at once.
 */
import { aiManifestDigest, type AiSchemaRecord } from '@/core/ai'
import { adjustmentRanges, imageOutputFormats, type ImageAdjustments } from './state'

export interface ImageCommandDescriptor {
  readonly type: string
  readonly group: 'read' | 'view' | 'edit'
  readonly title: string
  readonly description: string
  /**
   * Decides whether the command is offered and allowed on a read-only image. view.fit counts as a
   * read, since it changes the view and not the image.
   */
  readonly effect: 'read' | 'write'
  /**
   * False means that the command must be the only one in its batch.
   */
  readonly batchable: boolean
  readonly requiresRevision: boolean
  readonly inputSchema: AiSchemaRecord
  /**
   * Given for commands that read, view.fit among them; writes have none here.
   */
  readonly resultSchema?: AiSchemaRecord
}

export interface ImageManifestRequest {
  /**
   * A missing or empty list sets no limit. If both lists are given, a command has to match both.
   */
  readonly types?: readonly string[]
  readonly groups?: readonly string[]
}

export interface ImageManifest {
  readonly name: 'image-editor-actions'
  readonly version: 1
  readonly access: 'read' | 'readWrite'
  readonly readingStrategy: string
  /**
   * Covers all commands offered for this access, not just those asked for, so it stays the same
   * however the request is narrowed.
   */
  readonly manifestHash: string
  /**
   * Partial because the schemas are left out unless types are named.
   */
  readonly commands: readonly Partial<ImageCommandDescriptor>[]
  readonly unavailable?: string
}

/** An object that takes these members and no others. */
const closed = (
  properties: Readonly<Record<string, AiSchemaRecord>>,
  required: readonly string[] = Object.keys(properties),
): AiSchemaRecord => ({ type: 'object', additionalProperties: false, required, properties })

/**
 * The bound of 0.99 keeps a single edge from taking the whole side: at least a hundredth is left.
 * Each edge is measured by itself.
 */
const fraction = (edge: string): AiSchemaRecord => ({
  type: 'number',
  minimum: 0,
  maximum: 0.99,
  description: `Normalized fraction cropped from the ${edge} edge.`,
})
const cropSchema = closed({
  left: fraction('left'),
  top: fraction('top'),
  right: fraction('right'),
  bottom: fraction('bottom'),
})

/**
 * Keyed by the fields of ImageAdjustments, so a new adjustment doesn't compile until it has a text
 * here, and with the text it gets its schema too.
 */
const adjustmentTexts: Readonly<Record<keyof ImageAdjustments, string>> = {
  brightness: 'Brightness delta from -1 (darkest) to 1 (brightest).',
  contrast: 'Contrast delta from -1 (flat) to 1 (strongest).',
  saturation: 'Color saturation delta from -1 (desaturated) to 1 (strongest).',
  temperature: 'Color-temperature delta from -1 (coolest) to 1 (warmest).',
  grayscale: 'Grayscale blend fraction from 0 (none) to 1 (complete).',
  sepia: 'Sepia blend fraction from 0 (none) to 1 (complete).',
  blur: 'Blur radius in CSS pixels from 0 to 20.',
}
const adjustmentProperties = Object.fromEntries(
  Object.entries(adjustmentTexts).map(([name, description]): [string, AiSchemaRecord] => {
    // The limits come from the state's own ranges, so they are kept in one place. Only the texts
    // above repeat them in words. The cast is needed because Object.entries types its keys as
    // plain strings.
    const [minimum, maximum] = adjustmentRanges[name as keyof ImageAdjustments]
    return [name, { type: 'number', minimum, maximum, description }]
  }),
)
/**
 * No single field is required, yet an empty object is refused, since it would be a write that
 * changes nothing.
 */
const adjustmentsPatch: AiSchemaRecord = { ...closed(adjustmentProperties, []), minProperties: 1 }

/**
 * A full turn is written as 0: 359.5 is valid, 360 and negative angles aren't.
 */
const rotationSchema: AiSchemaRecord = {
  type: 'number',
  minimum: 0,
  exclusiveMaximum: 360,
  description: 'Clockwise rotation of the cropped image in degrees.',
}
const flip = (axis: string): AiSchemaRecord => ({
  type: 'boolean',
  description: `Whether the image is mirrored ${axis}.`,
})
/**
 * Used for the command and for the state, so both name and describe the fields alike. In the state
 * they are required, in the command either one is enough.
 */
const flipProperties = { flipHorizontal: flip('left to right'), flipVertical: flip('top to bottom') }
const outputProperties: Readonly<Record<string, AiSchemaRecord>> = {
  format: { enum: imageOutputFormats, description: 'File format of a save or export; "original" keeps the format.' },
  quality: { type: 'number', minimum: 0.1, maximum: 1, description: 'Encoder quality of JPEG and WebP files.' },
  maxDimension: {
    type: 'integer',
    minimum: 0,
    maximum: 32_768,
    description: 'Longest edge of the file in pixels; 0 sets no limit.',
  },
}
/**
 * Every field is required here, unlike in the commands: image.get answers with the complete state,
 * including values that nobody has changed.
 */
const stateSchema = closed({
  adjustments: closed(adjustmentProperties),
  crop: cropSchema,
  rotation: rotationSchema,
  ...flipProperties,
  ...outputProperties,
})

const count: AiSchemaRecord = { type: 'integer', minimum: 0 }
const flag: AiSchemaRecord = { type: 'boolean' }
/**
 * Starts at 1, as a picture without width or height can't be open. Counts and revisions may be 0.
 */
const side: AiSchemaRecord = { type: 'integer', minimum: 1 }
const sizeSchema = closed({ width: side, height: side })
const historyFlags = { canUndo: flag, canRedo: flag }
const vectorFacts = { vectorMode: flag, textRunCount: count }

/**
 * The type is fixed by a constant and always required. Unless a list is given, all other
 * properties are required as well; an empty list makes them optional.
 */
const inputSchema = (
  type: string,
  properties: Readonly<Record<string, AiSchemaRecord>> = {},
  required: readonly string[] = Object.keys(properties),
): AiSchemaRecord => closed({ type: { const: type }, ...properties }, ['type', ...required])

/**
 * Reads take nothing but their type. They need no revision, because an answer can't overwrite a
 * newer change.
 */
const read = (
  type: string,
  title: string,
  description: string,
  result: Readonly<Record<string, AiSchemaRecord>>,
): ImageCommandDescriptor => ({
  type,
  group: 'read',
  title,
  description,
  effect: 'read',
  batchable: true,
  requiresRevision: false,
  inputSchema: inputSchema(type),
  resultSchema: closed(result),
})

/**
 * Sets the effect and requiresRevision together. checkImageBatch goes by the effect when it
 * demands a revision, so the two must agree for the manifest to tell callers the truth.
 */
const write = (type: string, title: string, description: string, schema: AiSchemaRecord): ImageCommandDescriptor => ({
  type,
  group: 'edit',
  title,
  description,
  effect: 'write',
  batchable: true,
  requiresRevision: true,
  inputSchema: schema,
})

/** Any of the fields, but at least one; the command's type counts as a member too. */
const anyOf = (type: string, properties: Readonly<Record<string, AiSchemaRecord>>): AiSchemaRecord => ({
  ...inputSchema(type, properties, []),
  minProperties: 2,
})

/** Every command of the family. The kernel runs them, and the bridge lists them when it has no kernel. */
export const imageCommands: readonly ImageCommandDescriptor[] = [
  read('context.get', 'Get context', 'Read what is open: size, access, revision and history.', {
    version: { const: 1 },
    format: { const: 'image' },
    editorKind: { const: 'image' },
    documentName: { type: 'string' },
    mimeType: { type: 'string' },
    revision: count,
    access: { enum: ['read', 'readWrite'] },
    manifestHash: { type: 'string', minLength: 1 },
    sourceSize: sizeSchema,
    outputSize: sizeSchema,
    history: closed(historyFlags),
    ...vectorFacts,
  }),
  read('image.get', 'Get image', 'Read the sizes and everything that has been set on the image.', {
    sourceSize: sizeSchema,
    outputSize: sizeSchema,
    state: stateSchema,
    ...vectorFacts,
  }),
  read('history.get', 'Get history', 'Read whether steps can be undone or redone.', {
    revision: count,
    ...historyFlags,
  }),
  {
    ...read('view.fit', 'Fit view', 'Fit the image into the view.', { fitted: { const: true } }),
    group: 'view',
    batchable: false,
  },
  write(
    'image.crop.set',
    'Set crop',
    'Replace the crop of the image.',
    inputSchema('image.crop.set', { crop: cropSchema }),
  ),
  write(
    'image.adjustments.set',
    'Set adjustments',
    'Change the given adjustments and keep the others.',
    inputSchema('image.adjustments.set', { adjustments: adjustmentsPatch }),
  ),
  write(
    'image.rotation.set',
    'Set rotation',
    'Replace the rotation of the image.',
    inputSchema('image.rotation.set', { rotation: rotationSchema }),
  ),
  write(
    'image.flip.set',
    'Set mirroring',
    'Mirror the image, or take that back.',
    anyOf('image.flip.set', flipProperties),
  ),
  write(
    'image.output.set',
    'Set output',
    'Choose how files made of the image are written.',
    anyOf('image.output.set', outputProperties),
  ),
  write('image.state.reset', 'Reset image', 'Take back every edit of the image.', inputSchema('image.state.reset')),
]

/**
 * Built once, when the module loads. If two commands had the same type, the later one would win
 * without a word.
 */
const commandsByType = new Map(imageCommands.map((descriptor) => [descriptor.type, descriptor]))
/**
 * Takes unknown because the type comes from unchecked input. A number, null or an unknown name
 * simply finds nothing, and the caller makes the error.
 */
export const findImageCommand = (type: unknown): ImageCommandDescriptor | undefined =>
  commandsByType.get(type as string)

const readingStrategy =
  "Start with context.get: it reports the image's pixel size, its current crop, the adjustments in effect and whether the session is read-only. image.get returns the same state for the image itself, including the output settings a save would use. history.get tells you what has already been applied, which is how you avoid repeating an adjustment the user made. This session reads the image's parameters, not its content: nothing here describes what the picture shows, so ask the Host for the pixels when that is the question."

/**
 * Holds at most two digests, one for each access. They stay valid because the list of commands
 * doesn't change while the program runs.
 */
const hashes = new Map<boolean, string>()

/** Commands come with their schemas only when their types are asked for. */
export function imageManifest(
  readonly: boolean,
  { types = [], groups = [] }: ImageManifestRequest = {},
): ImageManifest {
  // Write commands are dropped before anything is asked for, so naming image.crop.set on a
  // read-only image gives an empty list, not an error.
  const offered = readonly ? imageCommands.filter(({ effect }) => effect === 'read') : imageCommands
  let manifestHash = hashes.get(readonly)
  // Worked out on first use, from the offered commands with their schemas. A changed text or limit
  // therefore gives another digest.
  if (!manifestHash) hashes.set(readonly, (manifestHash = aiManifestDigest(offered)))
  // Types ['image.get'] with groups ['edit'] gives nothing, as that command belongs to the group
  // read. Unknown names are passed over.
  const asked = offered.filter(
    ({ type, group }) => (!types.length || types.includes(type)) && (!groups.length || groups.includes(group)),
  )
  // Naming groups alone still gives rows without schemas; a caller learns the types from these and
  // asks again by type.
  return {
    name: 'image-editor-actions',
    version: 1,
    access: readonly ? 'read' : 'readWrite',
    readingStrategy,
    manifestHash,
    commands: types.length ? asked : asked.map(({ inputSchema: _input, resultSchema: _result, ...row }) => row),
    ...(readonly && { unavailable: 'Write commands are unavailable because this image is read-only.' }),
  }
}
