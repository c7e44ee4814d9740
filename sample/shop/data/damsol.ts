import type { ShopBook } from './shop-book.js'

/** 담솔리빙: bedding and tableware, fewer and larger orders. */
export const damsol: ShopBook = {
  shop: { id: 'damsol', koreanName: '담솔리빙', englishName: 'Damsol Living', kind: '홈·리빙' },
  ordersADay: 17,
  members: 7920,
  products: [
    { name: '워싱 리넨 이불 커버 Q', price: 129000, weight: 4 },
    { name: '호텔 수건 5장 세트', price: 39000, weight: 9 },
    { name: '순면 베개 커버 2장', price: 28000, weight: 7 },
    { name: '참나무 원형 쟁반', price: 34000, weight: 5 },
    { name: '달항아리 머그 2개', price: 32000, weight: 6 },
    { name: '콩기름 향초 180g', price: 24000, weight: 6 },
    { name: '물결 유리컵 4개', price: 29000, weight: 5 },
    { name: '규조토 발매트', price: 33000, weight: 4 },
    { name: '사계절 차렵이불 S', price: 89000, weight: 4 },
    { name: '리넨 앞치마', price: 36000, weight: 3 },
    { name: '나무 수저 4인 세트', price: 42000, weight: 3 },
    { name: '집들이 선물 상자', price: 58000, weight: 3 },
  ],
  themes: [
    { name: '새해 침구 새 단장', copy: '포근한 차렵이불로 올해의 잠자리를 바꿔 보세요.', discount: 10000 },
    { name: '설 상차림 준비전', copy: '온 가족이 둘러앉을 상에 어울리는 그릇을 모았어요.', discount: 8000 },
    { name: '신학기 자취방 꾸미기', copy: '작은 방도 넉넉해 보이는 수납과 침구를 골랐어요.', discount: 7000 },
    { name: '봄맞이 리넨 기획전', copy: '햇볕에 말릴수록 부드러워지는 리넨을 만나 보세요.', discount: 12000 },
    { name: '집들이 선물 모음전', copy: '받는 집에 꼭 맞는 선물 상자를 골라 드려요.', discount: 6000 },
    { name: '여름 침구 미리 준비', copy: '더위가 오기 전에 바람이 통하는 이불로 바꿔요.', discount: 12000 },
    { name: '장마철 뽀송 생활전', copy: '젖은 발도 금세 마르는 매트와 수건을 준비했어요.', discount: 5000 },
    { name: '늦여름 시원한 식탁', copy: '얼음 소리까지 예쁜 유리컵으로 여름을 마무리해요.', discount: 5000 },
    { name: '한가위 손님맞이', copy: '손님 이불과 상차림을 한 번에 챙길 수 있어요.', discount: 10000 },
    { name: '가을 집 단장 주간', copy: '향초와 따뜻한 색 침구로 저녁이 길어져요.', discount: 8000 },
    { name: '담솔 생일 감사제', copy: '일 년에 한 번, 침구 전체를 좋은 가격으로 드려요.', discount: 15000 },
    {
      name: '연말 홈파티 준비전',
      copy: '나무 쟁반 하나로 상이 달라져요. 함께 쓰기 좋은 조합을 모았어요.',
      discount: 8000,
    },
  ],
  ads: [
    {
      name: '침구 인기 상품',
      objective: '구매',
      sets: [
        { name: '신혼·이사 관심', audience: '여성 28–44세, 인테리어 관심', dailyBudget: 48000 },
        { name: '유사 타깃 · 침구 구매', audience: '침구 구매 고객과 비슷한 사람', dailyBudget: 39000 },
      ],
    },
    {
      name: '장바구니 되찾기',
      objective: '구매',
      sets: [{ name: '장바구니 14일', audience: '최근 14일 장바구니, 구매 제외', dailyBudget: 22000 }],
    },
    {
      name: '집들이 선물 알리기',
      objective: '참여',
      sets: [
        { name: '선물 관심 · 피드', audience: '전국 25–49세, 선물 관심', dailyBudget: 16000 },
        { name: '수도권 1인 가구', audience: '서울·경기 23–35세', dailyBudget: 13000 },
      ],
    },
  ],
  inquiries: [
    {
      subject: '이불 커버 세탁 방법',
      text: '리넨 커버 건조기 돌려도 되나요? 줄어들까 봐 걱정이에요.',
      answer: '낮은 온도라면 괜찮아요. 처음 한두 번은 3% 정도 줄 수 있어서 조금 넉넉하게 만들었어요.',
    },
    {
      subject: '머그 하나가 금이 갔어요',
      text: '두 개 중 하나에 실금이 있어요. 하나만 교환할 수 있을까요?',
      answer: '놀라셨죠, 죄송해요. 새 머그를 오늘 보내 드릴게요. 금이 간 컵은 쓰지 마시고 버려 주세요.',
    },
    {
      subject: '침대 크기 문의',
      text: '킹 사이즈 침대인데 퀸 커버가 맞을까요?',
      answer: '퀸 커버는 킹 침대에 조금 짧아요. 킹 크기는 다음 달 초에 나와요. 알림을 신청해 두시면 좋아요.',
    },
    {
      subject: '수건 색상 변경',
      text: '어제 주문한 수건을 아이보리에서 회색으로 바꾸고 싶어요.',
      answer: '아직 출고 전이라 바꿔 두었어요. 회색 5장으로 보내 드릴게요.',
    },
    {
      subject: '향초 향이 많이 강한가요?',
      text: '고양이를 키우는데 향이 은은한지 궁금해요.',
      answer: '은은한 편이지만 고양이가 있는 집에는 향초를 권하지 않아요. 대신 무향 초를 추천드려요.',
    },
    {
      subject: '세금계산서 발행',
      text: '사무실에서 쓸 쟁반 10개 주문하려는데 세금계산서 되나요?',
      answer: '네, 사업자등록번호를 남겨 주시면 결제 다음 날 보내 드려요. 10개부터는 5% 할인도 있어요.',
    },
    {
      subject: '반품하고 싶어요',
      text: '화면에서 본 색보다 어두워서 반품하고 싶어요. 포장은 뜯었어요.',
      answer: '세탁 전이면 7일 안에 반품할 수 있어요. 내일 기사님이 찾으러 가실 거예요.',
    },
    {
      subject: '집들이 선물 날짜 지정',
      text: '토요일에 맞춰 도착하게 보낼 수 있나요?',
      answer: '네, 목요일에 출고하면 금요일이나 토요일에 도착해요. 메모에 날짜를 적어 주세요.',
    },
    {
      subject: '발매트 물 흡수가 느려졌어요',
      text: '두 달 썼는데 처음보다 물이 늦게 말라요. 수명이 다 된 걸까요?',
      answer: '표면이 막혀서 그래요. 함께 보내 드린 사포로 살살 문지르면 새것처럼 돌아와요.',
    },
    {
      subject: '쟁반에 뜨거운 냄비 올려도 되나요?',
      text: '참나무 쟁반인데 냄비 받침 없이 써도 괜찮을까요?',
      answer: '뜨거운 냄비는 자국이 남을 수 있어요. 받침을 깔고 써 주세요.',
    },
    {
      subject: '유리컵 낱개로 살 수 있나요?',
      text: '네 개 중 하나를 깨뜨렸어요. 하나만 더 사고 싶어요.',
      answer: '낱개로도 보내 드릴게요. 7,500원이고, 다른 주문과 함께 보내면 배송비가 없어요.',
    },
  ],
}
