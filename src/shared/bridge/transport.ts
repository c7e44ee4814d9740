/**
 * The one channel between a page and the main process, in both directions.
 * From a page: operation name, values, and for a request its number.
 * To a page: operation name and payload of an event; or a request's number, its answer, and `true` when it failed.
 */
export const BRIDGE_CHANNEL = 'page-bridge'
