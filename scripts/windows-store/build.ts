// Builds and verifies the Store package on a Windows build host: `npm run dist:store`.
import { runPackager } from '../packager-config.js'
import { ensure } from '../tooling.js'
import { writeStoreLogos } from './assets.js'
import { storeConfig } from './config.js'
import { verifyStorePackage } from './verify.js'

export async function main() {
  writeStoreLogos()
  ensure((await runPackager(storeConfig(), ['--win'])) === 0, 'Store 패키지 빌드 실패')
  await verifyStorePackage()
}
