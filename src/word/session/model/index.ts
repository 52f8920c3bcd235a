/** What passes between a session and its kernel: pure records, so that the kernel can use them too. */
export type * from '../kernel-requests'
export type * from '../transaction'
export type { ImportRepair } from '../snapshot'
