export * from './action'
export { ACTION_SCHEMA_DEFINITIONS } from './definitions'
