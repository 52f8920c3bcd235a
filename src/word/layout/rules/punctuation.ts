import { layoutSettings } from '../settings'

/** Whether East Asian marks that meet share their room, as the document asks. */
export const compressesPunctuation = (): boolean =>
  layoutSettings().characterSpacingControl?.startsWith('compressPunctuation') === true
