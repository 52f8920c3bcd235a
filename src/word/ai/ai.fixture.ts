/*
 * Opens a document for tests and puts the AI commands around it. Writes and reads both go through
 * executeCommands, and texts gives the paragraphs as the controller has them at that moment.
 */
import type { AiCommandInput } from '@/core/ai'
import type { WordEditorController } from '../session'
import { openTexts, textsOf } from '../session/session.fixture'
import { createWordAi, type DocxAiAdapterOptions } from './index'

type Answer = Readonly<Record<string, any>>

/** A document of paragraphs "p1", "p2" … with the commands of a connected application. */
export async function openForAi(texts: readonly string[], options: Partial<DocxAiAdapterOptions> = {}) {
  return withAi(await openTexts(texts), options)
}

export function withAi(controller: WordEditorController, options: Partial<DocxAiAdapterOptions> = {}) {
  // Options are spread last, so a test can replace either default, such as isReadOnly.
  const ai = createWordAi({ controller, isReadOnly: () => false, ...options })
  // The revision is read anew at each call, so a second write follows on what the first left
  // behind.
  const write = async (...commands: readonly AiCommandInput[]) =>
    (await ai.executeCommands(commands, { baseRevision: controller.getRevision() })) as Answer
  return {
    ai,
    controller,
    write,
    /** The answer to one read. */
    read: async (command: AiCommandInput) => ((await ai.executeCommands(command)) as Answer)['values'][0] as Answer,
    texts: () => textsOf(controller),
  }
}

export const at = (blockId: string, offset: number) => ({ blockId, offset })

export const range = (blockId: string, start: number, end: number) => ({
  anchor: at(blockId, start),
  focus: at(blockId, end),
})
