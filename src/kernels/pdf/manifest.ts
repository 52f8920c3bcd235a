/**
 * Describes a fixed set of read-only commands and answers a request with the part of it that fits.
 * Small helpers build the repeated schema pieces, the list is made once when the module loads, and
 * the exported function filters it without changing it.
 */
export interface PdfManifestRequest {
  /**
   * An absent or empty list sets no limit; when both lists are filled, a command has to match
   * both.
   */
  readonly types?: readonly string[]
  readonly groups?: readonly string[]
}

/**
 * The maximum key is left out when none is given, instead of standing there as undefined.
 */
const whole = (description: string, minimum = 0, maximum?: number) => ({
  type: 'integer',
  minimum,
  ...(maximum !== undefined && { maximum }),
  description,
})
const jobId = { type: 'string', minLength: 1, maxLength: 128, description: 'Stable key of the render job.' }

/**
 * The keys of the required parameters become the schema's required list, so renderJob.get demands
 * type and jobId, while from and limit stay optional.
 */
const command = (
  type: string,
  group: string,
  title: string,
  required: Readonly<Record<string, unknown>>,
  optional: Readonly<Record<string, unknown>> = {},
) => ({
  type,
  title,
  description: `${title}.`,
  group,
  effect: 'read',
  schema: {
    type: 'object',
    properties: { type: { const: type }, ...required, ...optional },
    required: ['type', ...Object.keys(required)],
    additionalProperties: false,
  },
  batchable: false,
  requiresRevision: false,
})

/**
 * The argument caps one answer: 16 entries for page.images, 8 for renderJob.get.
 */
const window = (most: number) => ({
  from: whole('Zero-based offset used to continue paging.'),
  limit: whole('Most entries to answer with.', 1, most),
})

const commands = [
  command(
    'page.images',
    'resources',
    'Extract the pictures of a page',
    { page: whole('One-based page to read.', 1) },
    {
      region: {
        type: 'object',
        description: 'Only pictures that meet this region, in points from the top left corner.',
      },
      ...window(16),
      cursor: { type: 'string', description: 'Continuation that an earlier answer gave.' },
      delivery: { type: 'string', description: 'How the pictures are handed over.' },
    },
  ),
  command(
    'renderJob.start',
    'resources',
    'Draw several pages in the background',
    { jobId, pages: { type: 'array', description: 'One-based pages to draw, at most 32.' } },
    { dpi: whole('Resolution.', 36, 300), maxPixels: whole('Most pixels of one page.', 1) },
  ),
  command('renderJob.get', 'resources', 'Read the pages of a render job', { jobId }, window(8)),
  command('renderJob.cancel', 'resources', 'Cancel a render job', { jobId }),
]

/** The commands that are answered without a renderer. */
export const kernelManifest = ({ types = [], groups = [] }: PdfManifestRequest) => ({
  version: 3,
  access: 'read',
  commands: commands.filter(
    ({ type, group }) => (!types.length || types.includes(type)) && (!groups.length || groups.includes(group)),
  ),
})
