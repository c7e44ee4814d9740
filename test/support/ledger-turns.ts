import type { LedgerCall, LedgerTurn } from '../../src/review/ledger-turn.js'

export const ledgerCall = (change: Partial<LedgerCall> = {}): LedgerCall => ({
  id: 'c1',
  title: 'Bash',
  kind: 'execute',
  status: 'completed',
  input: null,
  output: null,
  ...change,
})

export const ledgerTurn = (change: Partial<LedgerTurn> = {}): LedgerTurn => ({
  turnId: 't1',
  userText: '쿠폰 만들어줘',
  answer: '만들었어요.',
  stopReason: 'end_turn',
  startedAt: 1,
  endedAt: 2,
  calls: [],
  ...change,
})
