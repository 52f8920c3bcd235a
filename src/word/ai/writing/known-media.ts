/*
 * Walks through each command for asset ids at any depth and throws at the first that the
 * controller doesn't have, placed at the command's entry in `origins`.
 */
import type { DocxCommand } from '@/word/model'
import type { WordEditorController } from '../../session'
import { placeError, refusal } from '../errors'

function* assetIdsIn(value: unknown): Generator<string> {
  if (typeof value !== 'object' || value === null) return
  for (const [name, inner] of Object.entries(value)) {
    // Arrays are walked like objects. An `assetId` that isn't a string is searched instead of
    // yielded.
    if (name === 'assetId' && typeof inner === 'string') yield inner
    else yield* assetIdsIn(inner)
  }
}

/** A picture without bytes would keep the document from being saved. */
export function assertMediaIsKnown(
  controller: WordEditorController,
  commands: readonly DocxCommand[],
  origins: readonly number[],
): void {
  for (const [index, command] of commands.entries()) {
    for (const assetId of assetIdsIn(command)) {
      if (controller.hasMediaAsset(assetId)) continue
      const error = refusal('NotFound', `No picture is registered as ${assetId}.`, { path: 'assetId', assetId })
      throw placeError(error, origins[index])
    }
  }
}
