/** SQL conditions on who chose a message's tab. Undecided mail is sorted again when more is known about it. */
export const IS_UNDECIDED = "category_src IN ('', 'guess')";
/** Not the user, and no rule. */
export const CHOSEN_BY_PROGRAM = "category_src IN ('auto', 'guess', 'gmail')";
