/** The addresses of the product and its servers: fill in the real ones here before a release. */

export const PRODUCT_DOMAIN = 'wrenfield.example'
export const WRENFIELD_URL = `https://${PRODUCT_DOMAIN}`
export const DEFAULT_MCP_URL = `${WRENFIELD_URL}/mcp`
/** The hub; its web app is the agent console. */
export const TALVERN_URL = 'https://agents.talvern.example'

/** The APIs that report an account's usage, and OpenRouter's models. */
export const ANTHROPIC_API_URL = 'https://api.anthropic.com'
export const OPENCODE_URL = 'https://opencode.ai'
export const OPENROUTER_URL = 'https://openrouter.ai'

/** The pages on which the user gets an API key. */
export const KEY_PAGES = {
  claude: 'https://platform.claude.com/settings/keys',
  opencode: `${OPENCODE_URL}/auth`,
  openrouter: `${OPENROUTER_URL}/keys`,
}

/** The prefix of service-account keys from OpenCode's console. */
export const OPENCODE_KEY_PREFIX = 'oc_sk_'

/** The search engine for work browser input that is not an address. Its `/search` page takes `q` and `hl`. */
export const SEARCH_ORIGIN = 'https://www.google.com'
/** The Cafe24 admin's login page. The saved account is typed only on this site. */
export const CAFE24_LOGIN_URL = 'https://eclogin.cafe24.com/Shop/'

/** The download addresses of newer agent executables: Claude Code's release channel, and the registry's Codex package. */
export const RELEASES = 'https://releases.example/claude-code-releases'
export const CODEX_REGISTRY = 'https://registry.example/@openai/codex'
/** The vendors' install scripts. */
export const CLAUDE_INSTALL_ORIGIN = 'https://claude.ai'
export const OPENCODE_INSTALL_ORIGIN = 'https://opencode.ai'

/** The Vexly app in the phones' stores: by its App Store id, and by its Android package name. */
export const VEXLY_STORE_PAGES = {
  ios: 'https://apps.apple.com/kr/app/id0000000000',
  android: 'https://play.google.com/store/apps/details?id=example.vexly.app',
}

/**
 * The release of the video engine's pinned version, and the SHA-256 digests of its archives. An archive without a digest
 * is refused.
 */
export const VIDEO_ENGINE_RELEASE = {
  url: 'https://releases.example/video-engine/v26.11.15',
  sha256: { macos: '', win64: '', winArm: '' },
}

/** The Microsoft Store's public catalog. The product id is in config/store-release.json. */
export const STORE_CATALOG_URL = 'https://displaycatalog.mp.microsoft.com'

/** The name by which other programs start the app of the Store package: see build/store-extensions.xml. */
export const STORE_COMMAND = 'wrenfield.exe'

/**
 * The settings of the release tools; docs/releasing.md explains each. A tool refuses to run while one that it uses is
 * empty.
 */
export const RELEASE_SETTINGS = {
  appId: '',
  bucket: '',
  /** The public address of the bucket's `desktop` folder, which is also the update feed of the packaged app. */
  downloadBase: '',
  cloudProject: '',
  /** The names of the entries in the project's Secret Manager, never their values. */
  certificateSecret: '',
  certificatePasswordSecret: '',
  notaryKeySecret: '',
  notaryKeyIdSecret: '',
  notaryIssuerSecret: '',
  engineRegistry: '',
  engineRepository: '',
  /** The SHA-512 of the built-in engine's archive in Base64, as the registry lists it. */
  engineDigest: '',
  storeIdentityName: '',
  storePublisher: '',
  storePublisherDisplayName: '',
}
