export {
  type DrawingCoauthoringOptions,
  DrawingCoauthoringSession,
  type DrawingStatus,
  type DrawingTransaction,
} from './coauthoring-session'
export { connectionOf, type DrawingConnection } from './connection'
