/*
 * Runs the whole release procedure against a rig with its own repository, bucket and release page,
 * and judges it by what it leaves there and by the recorded program calls. Each test starts a
 * fresh rig, passes extra environment entries to make a chosen step fail or to change something
 * meanwhile, and compares the refusal text. The published feed and history versions show how far a
 * run got. Most of the scenarios also look for secrets left behind. Within the recovery test the
 * order matters, because each run continues from the state that the previous one left.
 */
import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { RELEASE_SETTINGS } from '../src/shared/product-constants.js'
import { startReleaseRig } from '../test/support/release-rig.js'
import { parseFeed } from './merge-update-info.js'
import { checkLocal } from './release-artifacts-check.js'
import { main } from './release-local.js'

const RESUME = { WRENFIELD_RELEASE_RESUME: '1' }

async function start() {
  const rig = await startReleaseRig()
  const output: string[] = []
  const print = (line: string) => output.push(line)
  return {
    ...rig,
    output,
    /** Resolves with the refusal and its cause, or with "done". */
    release: (env: object = {}, values = ['1.1.0']) =>
      main(values, { ...rig, env: { ...rig.env, ...env }, log: print, warn: print }).then(
        () => 'done',
        (error) => [error.message, error.cause?.message].filter(Boolean).join(' < '),
      ),
    /** The published version, once its feed is known to name no missing file. */
    published() {
      const feed = rig.read('bucket/latest-mac.yml')
      const { version } = parseFeed(feed)
      // The initial 1.0.0 feed is not checked against files; once the version moves on, all four
      // archives must be in the bucket with the sizes it names.
      if (version !== '1.0.0') checkLocal(feed, join(rig.folder, 'bucket'), '1.1.0')
      return { feed: version, history: JSON.parse(rig.read('bucket/releases.json')).releases[0].version }
    },
    expectSecretsGone() {
      const calls = rig.read('calls')
      // The search list must be restored before the keychain is deleted, and the path with a space
      // must survive as one entry.
      expect(calls).toMatch(/list-keychains -d user -s \/Users\/a b\/login.keychain-db\nsecurity delete-keychain/)
      // The secret files were written into the run's temporary folder, so its absence shows that
      // they are gone too.
      expect(existsSync(dirname(/--out-file=(.*)/.exec(calls)![1]!))).toBe(false)
      // grep exits with 1 when it finds nothing, which is the good case here, hence the "|| true".
      expect(output.join('\n') + rig.shell('grep -rs SECRET- . ../bucket ../page || true')).not.toContain('SECRET-')
    },
  }
}
const OLD = { feed: '1.0.0', history: '1.0.0' }
const NEW = { feed: '1.1.0', history: '1.1.0' }

describe.skipIf(process.platform === 'win32')('the release procedure', () => {
  test('publishes files, tag, page, feed and history in this order, and leaves nothing behind', async () => {
    const rig = await start()
    const commit = rig.shell('git rev-parse HEAD')
    // The branch moves on during the uploads. The tag must still name the commit that was built,
    // which the ls-remote check below compares.
    expect(await rig.release({ ON_UPLOAD: 'git commit --allow-empty -m next && git push origin main' })).toBe('done')
    // Takes the file name from each copy to the bucket, and the creation of the page, in the order
    // of the calls.
    const steps = rig.read('calls').match(/(?<=storage cp \S*\/)[^/ ]+(?= gs)|gh release create/g)!
    // Strips up to the last dot, so Wrenfield-1.1.0-mac-arm64.zip.blockmap becomes "blockmap",
    // while latest-mac.yml stays whole.
    const kinds = steps.map((step) => step.replace(/^Wrenfield.*\./, '')).join(' ')
    expect(kinds).toBe(`dmg dmg zip zip ${'blockmap '.repeat(4)}gh release create latest-mac.yml releases.json`)
    expect(rig.published()).toEqual(NEW)
    expect(parseFeed(rig.read('bucket/latest-mac.yml')).releaseNotes).toBe('Faster start.\nFewer questions.')
    expect(rig.read('page')).toContain('- Fewer questions.\n')
    expect(rig.shell('git ls-remote --tags origin')).toBe(`${commit}\trefs/tags/v1.1.0`)
    expect(existsSync(join(rig.root, 'release'))).toBe(false)
    rig.expectSecretsGone()
    // The branch and origin agree again, so the existing tag is what stops a second run.
    expect(await rig.release()).toBe('이미 배포 태그가 있습니다.')
  })

  test('a rehearsal builds in a changed working tree, and publishes nothing', async () => {
    const rig = await start()
    // An uncommitted file would stop a real release, but a rehearsal skips the repository checks.
    rig.put('app/draft', '')
    expect(await rig.release({}, ['1.1.0', '--no-upload'])).toBe('done')
    checkLocal(rig.read('app/release/latest-mac.yml'), join(rig.root, 'release'), '1.1.0')
    // Only storage commands are ruled out, since a rehearsal still fetches the signing secrets
    // through gcloud.
    expect(rig.read('calls')).not.toMatch(/^(gh|gcloud storage)/m)
    rig.expectSecretsGone()
  })

  test('a stop at the tag, the page, the feed or the history is finished by recovery, which verifies first', async () => {
    const rig = await start()
    // With origin gone the archives are uploaded and the tag is made locally, then the push fails.
    expect(await rig.release({ MEANWHILE: 'git remote set-url origin ../gone' })).toContain('git push')
    // The warnings list the failed step and those after it, here the push and the page. The
    // indented resume command starts with a variable, so the pattern skips it.
    const [push, createPage] = rig.output.filter((line) => /^ +(git|gh) /.test(line))
    rig.shell(`git remote set-url origin ../origin && ${push}`)
    // The tag is now on origin but the page is still missing, so recovery must refuse.
    expect(await rig.release(RESUME)).toContain('기존 배포 산출물 검증 실패 < gh release')
    // The printed command has to work after the run has ended, which needs the notes kept in the
    // build folder.
    rig.shell(createPage!)
    expect(rig.read('page')).toContain('- Fewer questions.\n')
    // Recovery passes its verification here, and a refused feed upload leaves both versions old.
    expect(await rig.release({ ...RESUME, FAIL: '*cp *latest-mac.yml*' })).toContain('refused')
    expect(rig.published()).toEqual(OLD)
    // The feed goes up before the history, so this stop leaves the feed at 1.1.0 and the history
    // at 1.0.0.
    expect(await rig.release({ ...RESUME, FAIL: '*cp *releases.json*' })).toContain('refused')
    expect(rig.published()).toEqual({ ...OLD, feed: '1.1.0' })

    const zip = 'Wrenfield-1.1.0-mac-arm64.zip'
    // Upper case keeps the length, so a size comparison would miss this change and only the
    // checksum shows it.
    rig.put(`bucket/${zip}`, zip.toUpperCase())
    expect(await rig.release(RESUME)).toContain(`${zip}: 원격 CRC32C 불일치`)
    // Local and remote copies now agree with each other, so it takes the feed's own hash to find
    // the change.
    rig.put(`app/release/${zip}`, zip.toUpperCase())
    expect(await rig.release(RESUME)).toContain(`${zip}: 피드 SHA512 또는 크기 불일치`)
    for (const folder of ['bucket', 'app/release']) rig.put(`${folder}/${zip}`, zip)
    // Recovery may publish only what the tag describes, so a later change to the app's source
    // stops it.
    rig.shell('touch app.js && git add . && git commit -m two')
    expect(await rig.release(RESUME)).toContain('태그 이후 앱 소스가 변경됐습니다.')
    rig.shell('git reset --hard v1.1.0')

    // The feed already says 1.1.0, which recovery accepts. The wrong stored size comes up only in
    // the final clean-up, so the run succeeds with a warning and keeps the build.
    expect(await rig.release({ ...RESUME, WRONG_SIZE: '9' })).toBe('done')
    expect(rig.published()).toEqual(NEW)
    // Two builds, one for each architecture, come from the first run; no recovery built again.
    expect(rig.read('calls').match(/dist:mac/g)).toHaveLength(2)
    expect(rig.output.join('\n')).toContain('경고: 크기 불일치: Wrenfield-1.1.0-mac-arm64.dmg')
    expect(readdirSync(join(rig.root, 'release'))).toContain(zip)
  }, 180_000)

  // Each row gives a name, the environment that causes the trouble, and a part of the expected
  // refusal. In the third row $4 is the architecture option of the npm call, so the Intel build
  // deletes the arm64 zip after that build's own check had passed, and only the joint check can
  // notice.
  test.each([
    ['the certificate is refused', { FAIL: 'security import*' }, '-P ***'],
    ['a build fails', { AFTER_BUILD: 'exit 1' }, 'Apple Silicon 빌드 실패'],
    [
      'the second build removes an archive',
      { AFTER_BUILD: '[ $4 = --arm64 ] || rm release/*arm64.zip' },
      '맞지 않습니다',
    ],
    ['the source is edited meanwhile', { MEANWHILE: 'touch ../app/draft' }, '커밋하지 않은 변경'],
    ['a change is committed meanwhile', { MEANWHILE: 'git commit --allow-empty -m next' }, '커밋이 바뀌었습니다'],
    ['an upload fails', { FAIL: '*cp *x64.zip *' }, 'refused'],
    ['the push fails', { MEANWHILE: 'git remote set-url origin ../gone' }, 'git push'],
    ['the page is refused', { FAIL: 'gh release create*' }, 'refused'],
    ['somebody publishes meanwhile', { MEANWHILE: 'echo "# theirs" >> ../bucket/latest-mac.yml' }, 'precondition'],
  ])('when %s, the feed stays and no secret does', async (_, env, refusal) => {
    const rig = await start()
    const outcome = await rig.release(env)
    expect(outcome).toContain(refusal)
    expect(outcome).not.toContain('SECRET-')
    // Even the late stops, at the tag, the page or the feed itself, leave both published versions
    // as they were.
    expect(rig.published()).toEqual(OLD)
    rig.expectSecretsGone()
  })

  test('refuses what is unsafe before anything is built', async () => {
    const rig = await start()
    expect(await rig.release({}, [])).toContain('사용법은')
    expect(await rig.release({}, ['1.1.0', 'Some notes'])).toContain('임의 릴리즈 노트 인자는 받지 않습니다')
    expect(await rig.release({ WRENFIELD_RELEASE_RESUME: '2' })).toContain('0 또는 1')
    expect(await rig.release(RESUME, ['1.1.0', '--no-upload'])).toContain('함께 사용할 수 없습니다')
    // Only the bucket is emptied; the end of the pattern below proves that no other setting is
    // reported.
    const settings = { ...RELEASE_SETTINGS, ...rig.settings, bucket: '' }
    await expect(main(['1.1.0'], { ...rig, settings })).rejects.toThrow(/값이 없어요: bucket$/)
    const constants = { PRODUCT_DOMAIN: 'shop.example', KEY_PAGES: {}, STORES: { ios: 'https://a.test/id0000000000' } }
    await expect(main(['1.1.0'], { ...rig, constants })).rejects.toThrow(/주소가 없어요: PRODUCT_DOMAIN, STORES$/)
    // Arguments, settings and addresses are checked before the first program is started.
    expect(rig.read('calls')).toBe('')

    // Extra text around the generation must not be taken for a number.
    expect(await rig.release({ WARNING: 'deprecated\n' })).toContain('업데이트 정보 generation이 숫자가 아닙니다')
    rig.put('bucket/latest-mac.yml', 'version: 1.1.0\n')
    // An equal version passes only in recovery, so a normal release refuses 1.1.0 over 1.1.0.
    expect(await rig.release()).toContain('버킷의 현재 버전 1.1.0 보다 새 버전만')
    rig.put('bucket/latest-mac.yml', 'version: 1.0.0\n')
    rig.put('app/draft', '')
    expect(await rig.release()).toBe('커밋하지 않은 변경이 있습니다.')
    // The commit makes the tree clean but isn't pushed, so the next refusal comes from the
    // comparison with origin/main.
    rig.shell('git add . && git commit -m two')
    expect(await rig.release()).toBe('origin/main과 같은 커밋에서만 배포합니다.')
    expect(rig.read('calls')).not.toContain('npm')
  })
})
