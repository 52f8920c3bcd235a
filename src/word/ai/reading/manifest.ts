import type { AiManifest, AiManifestCommand, AiManifestRequest } from '@/core/ai'

/** A command in a line: what holds for nearly all of them is said once for all. */
const inShort = ({ type, description, group, effect, batchable, paged, prerequisite }: AiManifestCommand) => ({
  type,
  group,
  effect,
  description,
  ...(paged && { paged }),
  ...(!batchable && { batchable }),
  ...(prerequisite && { prerequisite }),
})

const notes =
  'Ask for types to get their fields. Commands of one effect can share a call unless batchable is false. Writes need baseRevision, the revision that was read; those of one call run in order, and each counts offsets in the text as the ones before have left it.'

/** What there is. All commands together would fill an answer, so they are listed in short until some are asked for. */
export function manifestFor(
  request: AiManifestRequest,
  getManifest: (request: AiManifestRequest) => AiManifest,
): object {
  const manifest = getManifest(request)
  return request.types ? manifest : { ...manifest, notes, commands: manifest.commands.map(inShort) }
}
