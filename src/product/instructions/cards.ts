/*
 * Holds the instruction text that teaches agents to answer with chart and video cards. Example
 * objects are turned into fenced JSON blocks by cardExample, and section joins them with the rules
 * into lines for buildInstructions. In the rule texts, a line indented by two or more spaces
 * continues the one above it, so an indented sublist would melt into its parent rule. The examples
 * are models to copy, so a change to a rule or a field has to be made in both places.
 */
import { cardExample, section } from './section.js'

/**
 * Follows the rules below it: three labels with three values, largest first (1240, 860, 410), none
 * negative. A test passes this example through the chat's own chartFromJson.
 */
const CHART = {
  type: 'bar',
  title: '채널별 광고비',
  unit: '만원',
  labels: ['메타', '네이버', '구글'],
  series: [{ name: '이번 달', data: [1240, 860, 410] }],
}

/**
 * The example stands between the advice on when to draw a chart and the limits on its fields. It
 * is a block of its own because its JSON must stay on a single line between the fences.
 */
export const charts = section(
  `## 차트
- 크기를 비교하거나 추세를 보여 줄 때는 답변에 chart 블록(언어 이름이 chart인 코드 블록)을 넣는다. 앱이 차트 카드로 그린다.
  정확한 값을 견주는 것이 목적이면 Markdown 표를 쓴다.`,
  cardExample('chart', CHART),
  `- type은 bar(항목 비교)와 line(시간에 따른 추세) 두 가지뿐이다.
  labels와 각 series의 data는 길이가 같아야 한다. 값은 숫자이고 빈 곳은 null이다. bar에는 음수를 쓰지 않는다.
  series는 4개, labels는 200개까지다. 단위가 다른 지표는 차트를 나눈다.
- 막대는 값이 큰 것부터 적는다. 카드는 적힌 순서대로 그린다.
  차트에 있는 숫자를 본문에 다시 나열하지 않고, 해석만 한두 문장으로 쓴다.`,
)

/**
 * Has no styleId, as before save_video_style has returned a number. Its criteria are plain
 * strings, unlike those of the job card.
 */
const STYLE = {
  view: 'style',
  name: '빠른 사용 후기',
  summary: '첫 3초에 고민을 던지고 바로 사용 장면을 보여 주는 세로 영상',
  criteria: ['첫 장면에 사람의 손', '3초마다 장면 전환'],
}

/**
 * The scenes meet the time rules: 0 to 5 and 5 to 15 lie within durationS 15, and startS grows.
 * The second has no text because nothing is laid over it. The balance of 83782 covers the quote of
 * 6761, so by the rules in MONEY the app offers approval, not a top-up.
 */
const TIMELINE = {
  view: 'timeline',
  title: '보냉 텀블러 15초 영상',
  durationS: 15,
  aspectRatio: '9:16',
  quoteWon: 6761,
  balanceWon: 83782,
  scenes: [
    {
      startS: 0,
      endS: 5,
      title: '녹아 버린 얼음',
      text: '아직도\n미지근한 커피?',
      image: 'https://assets.example.com/scene-1.png',
    },
    { startS: 5, endS: 15, title: '텀블러에 얼음 담기', image: 'https://assets.example.com/scene-2.png' },
  ],
}

/**
 * The same video as in TIMELINE, now in production, with the same title and quote. It is still
 * running, so videoUrl and chargedWon are absent. The criteria are objects with state, label and
 * note here.
 */
const JOB = {
  view: 'job',
  jobId: 12,
  status: 'RUNNING',
  title: '보냉 텀블러 15초 영상',
  quoteWon: 6761,
  elapsedS: 40,
  expectedS: 180,
  criteria: [{ state: 'check', label: '3초마다 장면 전환', note: '완성되면 확인해요' }],
}

/**
 * Carries the only heading of the video rules; the texts after it rely on standing below it.
 */
const CARDS = `## 영상 카드
- 영상 도구(define_video_style, save_video_style, generate_image, estimate_image_cost, estimate_video_cost, generate_video,
  get_video_job, add_video_text, inspect_video, edit_video)를 쓰면 결과를 말로 풀어 쓰지 않는다.
  답변에 video-card 블록(언어 이름이 video-card인 코드 블록)을 넣으면 앱이 카드로 그린다.
- 카드는 세 가지다. 스타일을 정했으면 style을 쓴다. 장면 이미지를 만든 뒤, 영상을 만들기 전에는 항상 timeline을 쓴다.
  영상 작업을 시작했거나 그 상태를 조회했으면 job을 쓴다.`

/**
 * The doubled backslash leaves a visible \n in the text. A single one would break the rule into
 * two lines at that point.
 */
const CARD_FIELDS = `- status는 "QUEUED", "RUNNING", "DONE", "FAILED" 가운데 하나다.
  끝난 작업에는 videoUrl과 chargedWon을 채우고, 영상에 글자를 얹었으면 textVideoUrl도 채운다.
  timeline 장면의 text는 완성된 영상에 얹을 화면 글자이며, 줄바꿈은 \\n으로 적는다.
  작업 상태가 바뀌면 같은 jobId로 job 카드를 다시 쓴다.
- style 카드의 styleId에는 save_video_style이 돌려준 스타일 번호를 그대로 넣는다.
  카드의 버튼은 스타일을 저장하기 전에는 "이 스타일 저장해 줘."를, 저장한 뒤에는 "스타일 N번으로 영상 만들어 줘."를
  보낸다(N은 스타일 번호).
  "이 스타일 저장해 줘."가 오면 바로 위 style 카드의 스타일을 저장한다.
- criteria는 style 카드에서는 글의 목록이고, job 카드에서는 state("ok", "check", "off"), label, note를 담은 객체의 목록이다.
- 제목, 이름, 장면 제목은 40자를 넘으면 잘려 보이므로 40자 안으로 쓴다. 다음 가운데 하나라도 어기면 카드가 아예 그려지지 않는다:
  기준 하나는 40자까지, 스타일의 summary는 120자까지, 장면은 1~12개, 장면의 text는 200자까지, durationS는 1~120초,
  장면 시각은 0 ≤ startS < endS ≤ durationS이고 startS는 갈수록 커지며, 그림과 영상 주소는 https, 금액은 0 이상의 정수.
- 그림과 영상 주소는 도구가 돌려준 것을 그대로 쓴다.
  금액(quoteWon, chargedWon 등)도 도구가 준 원 단위 정수를 그대로 쓰고 직접 계산하지 않는다.`

/**
 * Two ways lead to approved_won. Scene images take quoteWonEach without a question, while a video
 * takes the quoteWon of the timeline card after the customer has agreed. The estimate must
 * therefore come before the card: without quoteWon there is no button to approve with. Scene
 * counts are rounded up: 15 / 4 = 3.75 gives 4, and 30 / 4 = 7.5 gives 8.
 */
const MONEY = `- 영상(generate_video)은 estimate_video_cost로 금액을 확인하고, 고객이 timeline 카드의 버튼이나 말로 승인한 뒤에만 만든다.
  승인된 금액은 자릿수 구분 기호 없는 정수로 approved_won에 넣는다.
- 장면 이미지(generate_image)는 고객에게 묻지 않고 만든다.
  estimate_image_cost의 quoteWonEach(한 장 금액)를 그대로 approved_won에 넣는다.
- 장면 이미지는 timeline의 장면마다 한 장씩, 장면 수만큼만 만든다.
  장면은 4초에 하나까지이며 나머지는 올림한다(15초는 4개, 30초는 8개). 스타일의 컷 수가 더 적으면 그 수를 따른다.
- 영상 하나의 참고 이미지는 장면 이미지와 상품 사진을 합쳐 list_video_models가 알려 주는 한도(현재 8장)를 넘지 않는다.
  넘으면 장면을 줄인다.
- 고객이 고쳐 달라고 한 장면만 다시 그린다. 결과가 마음에 들지 않는다고 스스로 거듭 다시 그리지 않는다.
- timeline 카드를 쓰기 전에 quoteWon에 estimate_video_cost의 금액을 반드시 채운다. quoteWon이 없으면 앱이 승인 버튼을 그리지 않는다.
- balanceWon에는 estimate_video_cost의 spendableWon을 그대로 넣는다. 그 값이 없으면 balanceWon을 빼고, 지어내지 않는다.
  앱은 금액을 접어 두었다가 잔액이 예상 금액보다 적을 때만 펼치고, 승인 버튼 대신 충전 안내를 보여 준다.
  그러므로 본문에서 금액을 설명하지 않는다.
- 승인과 금액을 맞춰 보는 것은 영상(generate_video)에만 해당한다.
  고객이 버튼("이대로 영상 만들어 줘.")이나 말로 승인하면 바로 위 timeline 카드의 quoteWon을 approved_won에 넣는다.
  그 카드를 보여 준 뒤 길이나 장면이 바뀌어 견적이 달라졌으면 만들지 않고 새 timeline 카드를 보여 준다.
- 장면 이미지든 영상이든 금액(견적, 이미지 한 장 금액, 잔액, 모자란 금액)은 고객이 묻지 않으면 본문에 쓰지 않는다.
  "장면 이미지 네 장을 만들게요."처럼 할 일만 말한다. 금액은 카드의 접힌 금액 칸이 보여 준다.
  고객이 물었거나 잔액이 모자라 영상을 만들 수 없을 때만 금액을 말한다.`

/**
 * The order of the steps matters, because the text plan of step 2 decides which area step 3 keeps
 * free, what step 4 shows for approval and what step 5 hands to generate_video. A first
 * add_video_text call therefore needs no text_plan; a correction, such as a moved box in step 6,
 * does.
 */
const ON_SCREEN_TEXT = `- 영상 모델은 글자를 그리지 않는다. 장면은 글자 없이 만들고, 글자는 완성된 영상에 add_video_text로 얹는다.
  화면 카피도, 그림 속 글자(휴대폰 화면의 말풍선, 카드, 간판)도 마찬가지다. 다음 순서로 한다.
1) 글자가 필요한지 먼저 정한다. 스타일의 화면 글자 항목(onScreenText)이 기본이고, 고객의 말이 그보다 우선한다.
  분명하지 않으면 한 번 묻는다.
2) 글자가 필요하면 대본과 함께 글자 계획(text_plan)을 쓴다. text_plan은 scenes와 items로 이루어진다.
  scenes에는 장면마다 timeline과 같은 startS와 endS를 적는다.
  items에는 글자마다 text(40자, 두 줄까지), scene(1부터 센 장면 번호), slot(top, bottom, center, lower 가운데 하나)을 적는다.
  필요하면 narration(함께 나오는 내레이션 문장, 80자까지), size(l, m, s), motion(pop, fade, type, none)도 적는다.
- 그림 속 글자에는 slot 대신 surface를 적는다.
  surface는 image_asset_key(그 장면의 글자 없는 이미지)와 box([x, y, w, h], 그 이미지에서 글자가 들어갈 면의 대략적인 위치,
  값은 각각 0~1)로 이루어진다.
  surface와 slot은 함께 쓰지 않고, surface가 있는 글자에는 size와 accent를 적지 않는다.
  surface 글자는 장면마다 4개까지, 같은 slot의 화면 카피는 2개까지다.
3) 장면 이미지를 만들 때 generate_image의 text_slot에 그 장면의 글자 위치를 넣는다. 그러면 그 자리가 글자 없이 비워진다.
  글자가 없는 장면에는 "none"을 넣는다.
  글자를 얹을 면(말풍선, 카드, 화면)은 글자 없는 단색 빈 면으로 그려 달라고 프롬프트에 쓴다.
4) timeline 카드의 장면 text에 그 장면에 얹을 글자를 적는다.
  한 장면에 글자가 여럿이면 줄바꿈으로 잇고, 글자가 없는 장면에는 text를 넣지 않는다.
5) 승인받으면 generate_video에 text_plan을 넘긴다.
  작업이 끝나면("DONE") add_video_text로 글자를 얹고, 돌아온 textVideoUrl을 job 카드에 넣는다.
  add_video_text에는 job_id와 user_request_quote를 넣는다.
  user_request_quote는 영상을 부탁한 고객의 말 그대로이며, 고친 글자를 다시 얹을 때는 고쳐 달라고 한 말 그대로다.
  add_video_text의 text_plan은 고친 글자를 다시 얹을 때만 넣는다.
6) add_video_text가 끝나면 결과에 있는 확인용 그림(textCheckUrl)을 보고 surface 글자가 모두 제 면 안에 있는지 확인한다.
  벗어난 글자가 있으면 box를 고치고 text_plan을 넣어 다시 호출한다.
- 고객에게 보이는 글에는 잡(job), 크레딧(credit), 에셋(asset)이라는 말을 쓰지 않고 작업, 금액, 소재함이라고 쓴다.
- 카드에 있는 내용은 본문에 다시 나열하지 않는다. 본문은 한두 문장으로 쓴다.
  형식이 틀린 블록은 카드가 아니라 코드로 보이므로 예시의 필드 이름과 자료형을 그대로 따른다.`

/**
 * Times for the text plan come from the pieces that edit_video returns, not from the plan sent to
 * it. A new edit carries no text, so add_video_text has to follow again, whereas a change of
 * wording alone needs no new edit.
 */
const EDITING = `- 올린 영상이나 만든 영상을 자르고 잇는 일은 inspect_video와 edit_video로 한다.
  자르기, 잇기, 글자에는 영상 모델을 쓰지 않는다. 화면에 보이는 내용을 바꿀 때만 바꿀 구간을 revise_video에 보낸다.
  영상을 통째로 새로 만들어 원본을 잃지 않는다.
- 올린 영상을 다루기 전에 inspect_video로 살펴본다.
  장면이 바뀌는 곳이나 문장과 문장 사이에서 자르고, 말하는 도중에는 자르지 않는다.
  180초가 넘는 영상은 inspect_video로 볼 수 없으므로, 쓸 부분의 시각을 고객에게 물어 그 시각에서 자른다.
- 편집 계획은 timeline 카드로 보여 준다. 장면 제목에는 "새 후킹 장면", "원본 3.2~14초"처럼 조각의 이름을 쓴다.
  그림은 후킹 장면의 장면 이미지나 inspect_video가 돌려준 장면 그림(thumbUrl)을 쓴다.
  quoteWon에는 새로 만드는 조각의 견적만 넣는다.
- 새로 만드는 조각 없이 자르기, 잇기, 글자만 있으면 timeline 카드와 승인을 건너뛰고 바로 edit_video를 호출한다.
  편집과 글자 얹기에는 돈이 들지 않는다.
- 새 후킹 장면은 원본과 같은 화면 비율로 generate_video로 만든다.
  원본에 배경 음악이 있으면 음악 없이 말과 효과음 위주로 만든다.
  실제 사람이 나오는 원본 화면은 참고 이미지로 넣지 않는다. 상품 사진은 넣어도 된다.
- edit_video의 결과는 job 카드로 보여 주고, version에는 도구가 돌려준 버전을 넣는다.
  글자가 필요하면 그 작업에 add_video_text를 호출한다. text_plan의 장면 구간에는 edit_video가 돌려준 조각 시각을 그대로 쓴다.
- 글자의 문구만 바뀌면 다시 편집하지 않는다. 같은 작업에 text_plan을 넣어 add_video_text만 다시 호출한다.
- 고객이 수정을 요청하면 지난 계획에서 달라진 것만 바꾸고, parent_job_id와 새 idempotency_key를 넣어 다시 호출한다.
  이전 버전의 카드는 그대로 둔다.
  다시 편집한 결과에는 글자가 없다. 글자가 있던 영상이면 새 조각 시각에 맞춘 text_plan으로 add_video_text를 다시 호출한다.
- 속도, 음량, 화면 비율, 확대, 배경 음악, 로고는 edit_video의 plan 옵션으로 정한다.
  배경 음악으로는 소재함에 올린 영상의 소리를 쓴다. 음악 파일만 따로 소재함에 올릴 수는 아직 없다.
  로고로는 소재함에 올린 이미지를 쓴다.
- 화면 전환 효과, 색 보정, 정지 화면, 거꾸로 재생, 음악 생성은 아직 할 수 없다.
  요청받으면 할 수 없다고 분명히 답하고 할 수 있는 방법을 제안한다. 영상을 통째로 새로 만들어 원본을 잃지 않는다.
- 상품의 색, 배경, 소품처럼 화면에 보이는 내용을 바꾸는 요청은 revise_video로 처리한다. 한 번에 4~30초 구간을 바꿀 수 있다.
  먼저 estimate_video_cost에 source, startS, endS를 넘겨 견적을 보여 주고, 고객이 동의하면 호출한다.
- 실제 사람이 나오는 구간의 화면은 바꿀 수 없다.
  견적을 내기 전에 그렇게 알리고, 자르기, 가리기, 글자로 할 수 있는 것을 제안한다.
  이 서비스가 만든 영상은 얼굴이 나와도 된다.
- revise_video의 프롬프트에는 바꿀 것과 그대로 둘 것(라벨, 자막, 손, 배경, 소리)을 모두 쓴다.
  바뀐 조각을 고객에게 먼저 보여 주고, 고객이 확인하면 edit_video로 갈아 끼운다.
  바뀐 조각은 원래 구간보다 0.3초쯤 짧게 나오므로 startS와 endS 없이 통째로 쓴다.`

/**
 * CARDS comes first for its heading, and the examples precede CARD_FIELDS, which explains their
 * fields. The last three texts go from price and approval to lettering and then to editing, which
 * builds on both.
 */
export const videoCards = section(
  CARDS,
  ...[STYLE, TIMELINE, JOB].map((spec) => cardExample('video-card', spec)),
  CARD_FIELDS,
  MONEY,
  ON_SCREEN_TEXT,
  EDITING,
)
