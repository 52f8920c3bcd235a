export {
  type DrawingCoauthoringOptions,
  DrawingCoauthoringSession,
  type DrawingTransaction,
} from './coauthoring-session'
