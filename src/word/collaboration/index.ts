export { blockHoldOf, blocksOfScopes, scopesOfBlocks } from './block-scopes'
export { type DocxJoinOptions, type DocxSessionBinding, joinDocxSession } from './binding'
export { DocxCollaboration, type DocxCollaborationOptions } from './client'
