export {
  type DrawingCoauthoringOptions,
  DrawingCoauthoringSession,
  type DrawingStatus,
  type DrawingTransaction,
} from './coauthoring-session'
