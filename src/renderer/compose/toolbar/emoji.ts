/** One string per group; the segmenter keeps joined emoji whole. */
const GROUPS = {
  smileys: "😀😃😄😁😆😅😂🤣😊😇🙂😉😌😍🥰😘😋😛😜🤪🤗🤔🤨😐😑😶🙄😏😬😴😷🤒🥳😎🤓😕😟🙁😮😲😳🥺😢😭😱😤😡🤯",
  people: "👍👎👌✌️🤞🤝👏🙌🙏💪👋🤙👉👈👆👇✋🖐️👊✍️🙋🙇🤦🤷💁🙆🙅👀🧠👨\u200d💻👩\u200d💻🧑\u200d🤝\u200d🧑",
  nature: "🌞🌝⭐🌟✨⚡🔥🌈☀️⛅🌧️❄️🌊🌸🌹🌻🌷🍀🌳🌴🐶🐱🐼🐨🦊🐻🐰🐘🦋🐝",
  food: "☕🍵🧋🍺🍷🥂🍾🍰🎂🍪🍫🍩🍕🍔🍟🍜🍣🍱🍚🥗🍎🍌🍉🍓🥭🍍",
  objects: "📧📨📩📎📌📍📅📆🗓️⏰⌛📝✏️📄📊📈📉💼💻🖥️📱☎️🔑🔒💡🎁🎉🎊🏆🚀✈️🚗🏠💰💳",
  symbols: "❤️🧡💛💚💙💜🖤🤍💯✅☑️✔️❌❎⚠️❗❓➕➖➡️⬅️⬆️⬇️🔴🟠🟡🟢🔵🟣⚪⚫⭕🔔🆗🆕🆒",
};
export type EmojiGroup = keyof typeof GROUPS;

const segmenter = new Intl.Segmenter("en", { granularity: "grapheme" });

export const EMOJI_GROUPS = Object.entries(GROUPS).map(([id, text]) => ({
  id: id as EmojiGroup,
  emoji: [...segmenter.segment(text)].map(({ segment }) => segment),
}));
