/** SQL conditions on who chose a message's tab. Undecided mail is sorted again when more is known about it. */
export const IS_UNDECIDED = "category_src IN ('', 'guess')";
/** Neither the user nor a rule chose the tab. */
export const CHOSEN_BY_PROGRAM = "category_src IN ('auto', 'guess', 'gmail')";
