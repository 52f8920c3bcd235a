import type { AiManifest, AiManifestCommand, AiManifestRequest } from '@/core/ai'

/** A command in a line: its title, what its description says beyond that, and where it isn't like nearly all others. */
function inShort(command: AiManifestCommand) {
  const { type, title, description, group, effect, batchable, requiresRevision, paged, prerequisite } = command
  const more = description.startsWith(title) ? description.slice(title.length).replace(/^[.:;]?\s*/, '') : description
  return {
    type,
    title,
    ...(more && { description: more }),
    group,
    effect,
    ...(requiresRevision !== (effect === 'write') && { requiresRevision }),
    ...(paged && { paged }),
    ...(!batchable && { batchable }),
    ...(prerequisite && { prerequisite }),
  }
}

const notes =
  'Ask for types to get their fields. Commands of one effect can share a call unless batchable is false. Writes have requiresRevision: they need baseRevision, the revision that was read. Those of one call run in order, and each counts offsets in the text as the ones before have left it.'

/** What there is. All commands together would fill an answer, so they are listed in short until some are asked for. */
export function manifestFor(
  request: AiManifestRequest,
  getManifest: (request: AiManifestRequest) => AiManifest,
): object {
  const manifest = getManifest(request)
  return request.types ? manifest : { ...manifest, notes, commands: manifest.commands.map(inShort) }
}
