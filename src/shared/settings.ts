/** What belongs to the product and its servers, not to the code: fill in the real addresses here before a release. */

export const PRODUCT_DOMAIN = 'wrenfield.example'
export const WRENFIELD_URL = `https://${PRODUCT_DOMAIN}`
export const MCP_URL = `${WRENFIELD_URL}/mcp`
/** The agent server; its web app is the agent console. */
export const TALVERN_URL = 'https://agents.talvern.example'
