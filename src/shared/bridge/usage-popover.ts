import type { RailUsageItem } from '../account-usage.js'
import { event, notice } from './operations.js'

/** The usage card beside the task rail. */
export const usagePopover = {
  onShow: event<RailUsageItem>(),
  /** The size of the drawn card, shadow margin included. */
  resize: notice<[size: { width: number; height: number }]>({ from: ['usage'] }),
}
