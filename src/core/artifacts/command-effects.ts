import type { ArtifactCommand } from './session'

export type CommandEffect = 'read' | 'write' | 'host' | 'unknown'

const knownEffects = new Set<unknown>(['read', 'write', 'host'])

/**
 * The effect of each command type that a manifest lists: under `actions`, writes unless they say otherwise, and under
 * `commands`, which win.
 */
export function readCommandEffects(manifest: unknown): Map<unknown, CommandEffect> {
  const effects = new Map<unknown, CommandEffect>()
  if (typeof manifest !== 'object' || manifest === null) return effects
  const { actions, commands } = manifest as { actions?: unknown; commands?: unknown }
  const add = (list: unknown, fallback: CommandEffect) => {
    if (!Array.isArray(list)) return
    for (const entry of list as ({ type?: unknown; effect?: unknown } | null)[]) {
      if (typeof entry?.type !== 'string') continue
      effects.set(entry.type, knownEffects.has(entry.effect) ? (entry.effect as CommandEffect) : fallback)
    }
  }
  add(actions, 'write')
  add(commands, 'unknown')
  return effects
}

/** Whether a batch changes the document, going by what the manifest says of its commands. */
export function classifyCommandBatch(
  manifest: unknown,
  commands: readonly ArtifactCommand[],
): 'write' | 'read' | 'unknown' {
  const effects = readCommandEffects(manifest)
  const found = new Set(commands.map((command) => effects.get(command?.type)))
  if (found.has('write')) return 'write'
  return found.size === 1 && found.has('read') ? 'read' : 'unknown'
}
