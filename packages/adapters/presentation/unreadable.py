"""What the office can't read in a deck, and the next best that it can.

Each fault is a function that gets a slide, layout, master, theme, diagram or chart, mends it, and yields the elements that it has changed."""

import re
from collections import Counter
from contextlib import suppress
from functools import partial

from charts import (
    foreign_formats,
    hidden_areas,
    late_axes,
    lost_columns,
    missing_glows,
    squeezed_names,
    thick_rings,
    unnamed_columns,
    unnamed_letters,
    unwanted_lines,
)
from effects import changes_before_time, empty_clicks, lost_clicks, missing_changes, turned_changes, unnamed_objects
from fonts import copied_letters, half_wide_letters, narrow_blanks, numbered_letters, unnamed_fonts, wide_hebrew_letters, wide_kana
from formulas import unseen_formulas
from shapes import (
    boxes_for_films,
    clear_pictures,
    dark_pictures,
    dyed_texts,
    flat_areas,
    flat_backgrounds,
    flat_outlines,
    grey_pictures,
    hundreds_of_dots,
    missing_formulas,
    missing_shadows,
    moved_lights,
    moving_arrows,
    narrow_arrows,
    plain_films,
    shifted_texts,
    solid_pictures,
    squeezed_pictures,
    stretched_pictures,
    tilted_shapes,
    unhidden_shapes,
    unhidden_songs,
    unwanted_shadows,
    upright_pictures,
    written_hints,
)
from spaces import (
    close_paragraphs,
    empty_lines,
    fitted_shapes,
    growing_frames,
    joined_lines,
    kept_edges,
    lost_spaces,
    narrow_frames,
    stretched_lines,
    whole_lines,
)
from symbols import (
    high_bullets,
    missing_numbers,
    numbers_that_go_on,
    touching_bullets,
    unseen_bullets,
    unseen_letters,
    unseen_signs,
)
from tables import (
    boxed_cells,
    clear_lines,
    dark_corners,
    high_corners,
    high_headers,
    low_first_lines,
    mirrored_tables,
    tables_within_cells,
    uneven_rows,
    upright_cells,
)
from texts import (
    black_footers,
    black_letters,
    clear_letters,
    colourless_links,
    counted_spaces,
    covered_signs,
    doubled_breaks,
    halved_links,
    high_capitals,
    lone_letters,
    lying_texts,
    misplaced_dots,
    pale_letters,
    striped_letters,
    torn_addresses,
    torn_words,
    unstacked_letters,
    unwanted_links,
    wide_marks,
)

FAULTS = (
    unseen_bullets,
    torn_words,
    misplaced_dots,
    covered_signs,
    counted_spaces,
    lone_letters,
    unseen_letters,
    unseen_signs,
    wide_marks,
    high_bullets,
    missing_numbers,
    touching_bullets,
    numbered_letters,
    copied_letters,
    wide_kana,
    half_wide_letters,
    narrow_blanks,
    lost_spaces,
    kept_edges,
    fitted_shapes,
    stretched_lines,
    joined_lines,
    missing_formulas,
    unseen_formulas,
    whole_lines,  # Also those of formulas.
    close_paragraphs,
    black_letters,
    clear_letters,
    pale_letters,
    striped_letters,
    black_footers,
    lying_texts,
    grey_pictures,
    dark_pictures,
    flat_areas,
    flat_outlines,
    moved_lights,
    squeezed_pictures,
    stretched_pictures,
    written_hints,
    hidden_areas,
    unhidden_shapes,
    unhidden_songs,
    clear_pictures,
    moving_arrows,
    narrow_arrows,
    upright_pictures,
    tables_within_cells,
    clear_lines,
    upright_cells,
    mirrored_tables,
    dark_corners,
    hundreds_of_dots,
    shifted_texts,
    dyed_texts,
    missing_shadows,
    unwanted_shadows,
    late_axes,
    lost_columns,
    thick_rings,
    missing_glows,
    squeezed_names,
    unnamed_columns,
    foreign_formats,
    unnamed_letters,
    unwanted_lines,
    colourless_links,
)


def mend(part, with_links, usual_size=1800, office_version=0, languages=Counter(), is_own=False, is_printed=False):
    """Whether there was something to mend. The size is that of letters that have none of their own, the languages are those on all slides. In a deck
    that such an office has written itself lines break where it breaks them, and texts and rows are as high as it makes them."""
    sized = (partial(fault, usual_size=usual_size) for fault in (high_headers, uneven_rows))
    others = () if is_own else (growing_frames, empty_lines, high_corners, narrow_frames, numbers_that_go_on, *sized)
    faults = [partial(unnamed_fonts, languages=languages), doubled_breaks, *others, *FAULTS, partial(unstacked_letters, office_version=office_version)]
    if office_version < 24:
        faults += high_capitals, flat_backgrounds
    else:
        faults += boxed_cells, tilted_shapes, solid_pictures, partial(low_first_lines, usual_size=usual_size), partial(wide_hebrew_letters, languages=languages)
    faults += (boxes_for_films,) if is_printed else (plain_films, empty_clicks, changes_before_time, lost_clicks, unnamed_objects, missing_changes, turned_changes)
    faults += (halved_links,) if with_links else (unwanted_links,)
    faults += () if with_links or is_own else (torn_addresses,)
    mended = 0
    for fault in faults:
        with suppress(Exception):  # What one of them doesn't understand is left as it is, and the others go on.
            for _ in fault(part):
                mended += 1
    return mended > 0


def first_picture(gif):
    """A moving picture would stand on white in a PDF, also where it is clear."""
    return re.sub(rb'(!\xF9\x04.*?\0)!\xF9\x04.*', rb'\1;', gif, flags=re.DOTALL)


def first_drawing(drawing):
    """Some formulas have theirs twice, the second time as a drawing within the drawing. Newer offices would smear the letters of that over each other."""
    has_both = b'\x01@\x01\0' in drawing and re.search(rb'\x08@.\x05.{8}\x02\x10\xC0\xDB\x02\0{3}', drawing, re.DOTALL)
    return drawing.replace(b'EMF+', b'EMF-') if has_both else drawing


def written_signs(drawing):
    """Visio draws dashes and quotes by their places in "Times New Roman" and "Arial". The office would take these for codes: "it’s" read "it¶s"."""

    def write(text):
        return text[1] + b'\0' + text[2] + '–—“”‘’'[text[3][0] - 0xB1].encode('utf-16le')

    return re.sub(rb'(T\0{3}.{40}\x01\0{3}L\0{3})\x10(\0{3}.{20})([\xB1-\xB6])\0', write, drawing, flags=re.DOTALL)
