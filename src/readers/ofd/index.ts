export { ofdContribution } from './contribution'
