/** The deployment settings. */
export interface Config {
  wrenfieldUrl: string
  mcpUrl: string
  /** A fixed token for the shop's tools; it goes before the web login. */
  mcpToken: string | null
  talvernUrl: string
  searchOrigin: string
  cafe24LoginUrl: string
  /** Where the speech models are downloaded; null for the hub that the recognition library names. */
  modelHubUrl: string | null
  /** The last fallback of a task's choice; nothing here says that such an agent exists. */
  vendor: string
  updateFeedUrl: string | null
}
