/** The deployment settings. */
export interface Config {
  wrenfieldUrl: string
  mcpUrl: string
  /** A fixed token for the shop's tools; it takes precedence over the web login. */
  mcpToken: string | null
  talvernUrl: string
  searchOrigin: string
  cafe24LoginUrl: string
  /** The address from which the speech models are downloaded; null for the default of the recognition library. */
  modelHubUrl: string | null
  /** The last fallback for a task's vendor; it may name an agent that doesn't exist. */
  vendor: string
  updateFeedUrl: string | null
}
