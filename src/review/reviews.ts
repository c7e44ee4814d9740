import type { VendorId } from '../shared/sessions.js'
import type { TurnLedger } from './turn-ledger.js'
import type { TurnReviewer } from './turn-review.js'

/** What all tasks share for their reviews. */
export interface Reviews {
  turnLedger: TurnLedger
  turnReviewer: TurnReviewer
  /** The vendors that the app has seen working. */
  reviewReadyVendors: Set<VendorId>
}
