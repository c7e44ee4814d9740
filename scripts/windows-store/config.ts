/*
 * Builds the electron-builder configuration for the x64 AppX package. It first refuses a version
 * the Store cannot take, placeholder addresses and empty identity settings, then lays the Store's
 * values over the shared Windows configuration.
 */
import type { Configuration } from 'electron-builder'
import { RELEASE_SETTINGS } from '../../src/shared/product-constants.js'
import { packagerConfig } from '../packager-config.js'
import { storeProductId } from '../store-release.js'
import { APP_ROOT, ensure, PRODUCT_CONSTANTS, requireAddresses, requireSettings, sourceVersion } from '../tooling.js'

export const STORE_FOLDER = 'release-store'
export const IDENTITY_SETTINGS = ['storeIdentityName', 'storePublisher', 'storePublisherDisplayName'] as const

/** A source that the Store has already published can be packaged again under a higher STORE_VERSION. */
export const storeVersion = (root: string, env: NodeJS.ProcessEnv) => env.STORE_VERSION || sourceVersion(root)

export function storeConfig({
  root = APP_ROOT,
  env = process.env,
  settings = RELEASE_SETTINGS,
  constants = PRODUCT_CONSTANTS,
} = {}): Configuration {
  // An empty STORE_VERSION counts as unset and gives the version in package.json.
  const version = storeVersion(root, env)
  const parts = version.split('.')
  // 1.4.0 passes; 1.04.0, 1.4.0-beta, 1.4 and 1.4.65536 do not.
  ensure(
    parts.length === 3 && parts.every((part) => /^(0|[1-9]\d*)$/.test(part) && Number(part) <= 65_535),
    'Store 빌드 버전은 각 자리 0~65535의 세 자리 버전이어야 해요. 네 번째 자리는 Store 예약값이에요.',
  )
  requireAddresses(constants)
  // At run time requireSettings returns the whole settings object, so identity can hold more than
  // its type shows. Pick its fields by name instead of spreading it.
  const { appId, ...identity } = requireSettings(['appId', ...IDENTITY_SETTINGS], settings)
  const config = packagerConfig('win32', { appId })
  // The spread is shallow and must come first: directories and extraMetadata replace any shared
  // values entirely, while win keeps its shared fields apart from target.
  return {
    ...config,
    extends: null,
    // The app's update check reads the product id from its package.json.
    extraMetadata: { version, storeProductId: storeProductId(root) },
    directories: { output: STORE_FOLDER },
    win: { ...config.win, target: [{ target: 'appx', arch: ['x64'] }] },
    appx: {
      identityName: identity.storeIdentityName,
      publisher: identity.storePublisher,
      publisherDisplayName: identity.storePublisherDisplayName,
      applicationId: 'Wrenfield',
      displayName: 'Wrenfield',
      languages: ['ko-KR'],
      minVersion: '10.0.19041.0',
      maxVersionTested: '10.0.26100.0',
      // Puts the microphone's switch into the privacy settings of Windows.
      capabilities: ['runFullTrust', 'microphone'],
      customExtensionsPath: 'build/store-extensions.xml',
      setBuildNumber: false,
      electronUpdaterAware: false,
    },
  }
}
