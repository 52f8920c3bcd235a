import { holdName } from '@/core/recovery'

/** Takes a draft for this window, so that no other one writes it at the same time. */
export const holdDraft = (id: string) => holdName(`vornhall.draft.${id}`)
