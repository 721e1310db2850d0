/** By this class of its windows a desktop finds the studio's entry among its programs, and in it the studio's name and sign. */
export const DESK_CLASS = 'lyr-studio'
