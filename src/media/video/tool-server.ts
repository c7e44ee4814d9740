/*
 * Wraps one task's video tools in an MCP server, together with a time limit for each tool and the
 * instructions that teach a model the workflow. The caller supplies the tools, version and log
 * file, and starts the listening.
 */
import type { ToolDefinition } from '../../shared/tools.js'
import { createScreenMcpServer } from '../../tools/server/mcp-server.js'

/** Composing and inspecting run the engine several times. */
const TOOL_TIMEOUT_MS = 90_000

/**
 * These texts name tools, presets and argument forms, so they have to change together with the
 * tools. The compose example mixes two clips of 150 frames over 15, which makes 285 frames; its
 * caption covers frames 0 to 89, 3 seconds at 30 fps.
 */
export const VIDEO_MCP_INSTRUCTIONS = [
  '렌필드 데스크톱 앱의 영상 편집 도구예요. 편집 엔진은 MLT(melt)이고, 렌더링은 이 컴퓨터에서 해요.',
  '순서: video_engine_status → video_project_create → video_import(영상 생성 서비스의 결과 주소나 로컬 파일) → video_inspect(원본 클립의 결함 확인) → video_compose → video_inspect(결과 확인) → video_render preview → video_render final',
  '편집은 melt 인자로 하고, 클립 경로는 프로젝트 폴더 기준 상대 경로(assets/파일명)만 써요. 예: ["assets/a.mp4","in=0","out=149","assets/b.mp4","in=0","out=149","-mix","15","-mixer","luma","-filter","qtext","argument=첫 3초 훅","family=Pretendard","weight=700","size=80","geometry=60/1350:960x300","halign=center","in=0","out=89"]',
  '자막 글꼴은 두 운영체제에서 똑같이 나오는 Pretendard 만 써요. 로고는 watermark 필터에 resource=assets/파일명, transition=composite, composite.geometry, composite.fill=0 을 줘요. transition=composite 는 꼭 넣어야 해요.',
  '세밀한 조정은 video_project_read 로 project.mlt 를 읽고 video_project_write 로 고쳐 써요. 깨진 파일은 저장되지 않아요.',
  '렌더링은 작업으로 돌아가요. video_render 뒤에 턴을 끝내지 말고, 끝날 때까지 video_job_wait 를 다시 부르세요. 진행률은 채팅 패널에 따로 보여요.',
  '세로 릴스·쇼츠는 화면의 위 14%와 아래 20%를 앱의 버튼이 가려요. 자막과 행동 유도 문구는 그 바깥에 두세요.',
  '답변에는 결과 파일 경로를 그대로 적어요. 영상은 렌필드 웹의 "영상 편집" 메뉴에도 보이고, 거기서 사람이 직접 다듬을 수 있어요.',
].join('\n')

/** Serves one task's video tools on loopback. */
export const createVideoToolServer = (tools: ToolDefinition[], facts: { version: string; logFile: string }) =>
  createScreenMcpServer({
    name: 'wrenfield-video',
    tools,
    instructions: VIDEO_MCP_INSTRUCTIONS,
    toolTimeoutMs: TOOL_TIMEOUT_MS,
    ...facts,
  })
