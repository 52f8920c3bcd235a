import { toDataUrl } from '@/ooxml'
import type { PptxKernelSession } from '../../session'

/** Larger pictures and films don't travel to other presentations. */
const MOST_BYTES = 32 * 2 ** 20

function withMedia<T>(value: T, session: PptxKernelSession, room: { bytes: number }): T {
  if (Array.isArray(value)) return value.map((one) => withMedia(one, session, room) as unknown) as T
  if (typeof value !== 'object' || value === null) return value
  const record = value as Record<string, unknown>
  const next: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(record)) next[name] = withMedia(member, session, room)
  const { relId, sourcePath, src } = record
  if (typeof relId !== 'string' || typeof sourcePath !== 'string' || typeof src === 'string') return next as T
  const resource = session.readResource({ sourcePath, relId })
  const type = resource?.info.contentType ?? ''
  if (!resource?.bytes || !/^(?:image|audio|video)\//.test(type) || resource.bytes.length > room.bytes) return next as T
  room.bytes -= resource.bytes.length
  return { ...next, src: toDataUrl(Uint8Array.from(resource.bytes), type) } as T
}

/** Slides or elements that another presentation can take over: with the pictures and films that they refer to. */
export const portableRecords = <T>(records: T, session: PptxKernelSession): T =>
  withMedia(records, session, { bytes: MOST_BYTES })
