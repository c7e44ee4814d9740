/** What is missing in the folder of a separate workspace. */
export const WORKTREE_FILES = 'Git에서 무시된 .env와 설치된 의존성은 복사되지 않아요. 필요한 환경을 직접 설정해 주세요.'
