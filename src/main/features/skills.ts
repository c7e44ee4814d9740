/*
 * Keeps skill files for each shop and lets idle conversations be reviewed, both with a member's
 * hub. The skills and the sweep are created once, while `begin` runs for one shop of one member
 * and returns the handle that ends its hourly sync. Both find a shop's skills through the same
 * workspace folder, named after its tenant.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createReviewSweep } from '../../hub/review-sweep.js'
import { createShopSkills } from '../../hub/shop-skills.js'
import { appSkillNames } from '../../hub/skill-files.js'
import { commonWorkspace, shopWorkspace, shopWorkspaces, tenantOfWorkspace } from '../../product/agent-workspace.js'
import type { Services } from '../../runtime/services.js'
import type { MemberShop, ShopWork } from '../../runtime/shop/member-shops.js'
import type { Diagnostics } from '../../setup/diagnostics/diagnostics.js'

const SYNC_MS = 60 * 60_000

/** Keeps the skills of all shops, and sends each idle conversation to the hub as the member who has held it. */
export function openSkills(
  {
    window,
    userDataDir,
    conversations,
    memberShops,
  }: Pick<Services, 'window' | 'userDataDir' | 'conversations' | 'memberShops'>,
  diagnostics: Pick<Diagnostics, 'isPrivateConversation' | 'record'>,
) {
  const folderOf = (tenantId: string) => shopWorkspace(userDataDir, tenantId)
  const skills = createShopSkills({ folderOf, common: commonWorkspace(userDataDir), log: diagnostics.record })
  const reviews = createReviewSweep({
    serverFor({ memberId, tenantId }) {
      // A known member id is final: if that member is gone the result is null, and the
      // conversation does not go out under another member of the shop.
      if (memberId) return memberShops.member(memberId)?.hub ?? null
      return (tenantId && memberShops.find(tenantId)?.member.hub) || null
    },
    skillsOf: (tenantId) => appSkillNames(tenantId ? folderOf(tenantId) : commonWorkspace(userDataDir)),
    conversations,
    stateFile: join(userDataDir, 'skill-review-state.json'),
    isPrivate: diagnostics.isPrivateConversation,
    log: diagnostics.record,
  })
  window.on('closed', reviews.stop)

  /** Also removes those of shops that the member had open earlier. */
  function clearUnopened() {
    const folder = shopWorkspaces(userDataDir)
    // The folder may not exist yet, and reading it would throw.
    for (const name of existsSync(folder) ? readdirSync(folder) : []) {
      const tenantId = tenantOfWorkspace(name)
      // Names that give no tenant are left alone, as are the shops that are still open.
      if (tenantId && !memberShops.find(tenantId)) skills.clear(tenantId)
    }
  }

  return {
    skills,
    reviews,
    begin({ member, tenantId }: MemberShop): ShopWork {
      const sync = () => void skills.sync(member.hub, tenantId)
      // `unref` lets the process end although the timer is still set. The first sync comes from
      // `hubReady` and not from here, since an interval waits a full hour first.
      const timer = setInterval(sync, SYNC_MS).unref()
      return {
        hubReady: sync,
        end(signedOut) {
          clearInterval(timer)
          // Closing a shop without signing out keeps its skills on disk.
          if (signedOut) clearUnopened()
        },
      }
    },
  }
}
