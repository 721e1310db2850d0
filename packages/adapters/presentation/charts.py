"""Charts that the office would show otherwise."""

from copy import deepcopy
from math import isclose
from textwrap import fill
from xml.etree.ElementTree import Element

from elements import find, parse


def hidden_areas(part):
    """Of areas that aren't stacked the office draws the first one last: it would cover all lower ones. Those on another scale stay there: their
    numbers would read wrong."""
    charts = [chart for chart in part.iter('c:areaChart') if find(chart, 'c:grouping').get('val') == 'standard']
    scales = {find(axis, 'c:axId').get('val'): find(axis, 'c:scaling', 'c:max') for axis in part.iter('c:valAx')}
    ends = [scales[axis.get('val')] for chart in charts for axis in chart if axis.tag == 'c:axId' and axis.get('val') in scales]
    is_one_scale = None not in ends and all(isclose(float(end.get('val')), float(ends[0].get('val')), rel_tol=0.1) for end in ends)
    for end in ends if is_one_scale else ():
        end.set('val', ends[0].get('val'))
    for together in [charts] if is_one_scale else [[chart] for chart in charts]:
        places = [(chart, place) for chart in together for place, area in enumerate(chart) if area.tag == 'c:ser']
        areas = [chart[place] for chart, place in places]
        for (chart, place), area in zip(places, reversed(areas)) if len(areas) > 1 else ():
            chart[place] = area
            yield area


def late_axes(part):
    """PowerPoint begins the axis below points at 0 unless all are far from it. The office would begin with the first one."""
    scales = {find(axis, 'c:axId').get('val'): find(axis, 'c:scaling') for axis in part.iter('c:valAx')}
    for points in (points for kind in ('c:scatterChart', 'c:bubbleChart') for points in part.iter(kind)):
        places = [float(place.text) for row in points.iter('c:xVal') for place in row.iter('c:v')]
        scale = scales[find(points, 'c:axId').get('val')]
        if 0 < min(places) < max(places) * 5 / 6 and not {look.tag for look in scale} & {'c:min', 'c:logBase'}:
            scale.append(Element('c:min', val='0'))
            yield scale


def lost_columns(part):
    """The office would leave out all numbers of a row that has fewer than another one in its chart."""
    counts = [count for numbers in part.iter('c:val') for count in numbers.iter('c:ptCount')]
    most = max((int(count.get('val')) for count in counts), default=0)
    for count in counts:
        if int(count.get('val')) < most:
            count.set('val', str(most))
            yield count


def unnamed_columns(part):
    """Where the cell for their name is empty the office would write "Series1" below them."""
    for names in part.iter('c:cat'):
        if not any(name.text for name in names.iter('c:v')):
            count = next(names.iter('c:ptCount'))
            names[:] = [parse('<c:strLit><c:pt idx="0"><c:v> </c:v></c:pt></c:strLit>')]
            names[0].insert(0, count)
            yield names


def thick_rings(part):
    """The hole of a ring chart would take half its width, whatever the deck says, and numbers there would not fit. Rings without slices widen it."""
    for chart in part.iter('c:chart'):
        rings = next(chart.iter('c:doughnutChart'), None)
        series, hole = [ring for ring in rings or () if ring.tag == 'c:ser'], find(rings, 'c:holeSize')
        missing = 0 if hole is None else int(100 * len(series) / (100 - int(hole.get('val'))) + 0.5) - len(series) - 1
        if missing < 1:
            continue
        name, title = find(series[0], 'c:tx'), find(chart, 'c:title')
        if title is None and any(own.get('val') == '0' for own in chart.iter('c:autoTitleDeleted')):
            chart.insert(0, title := Element('c:title'))
        if len(series) == 1 and None not in (name, title) and find(title, 'c:tx') is None:
            title.insert(0, name)  # The chart is called as its only ring.
        empty = deepcopy(series[0])  # The legend takes its colours from the first ring.
        empty[:] = [look for look in empty if look.tag != 'c:dLbls']
        for number in find(empty, 'c:val').iter('c:v'):
            number.text = '0'
        place = list(rings).index(series[0])
        rings[place:place] = [empty] * missing
        yield chart


def missing_glows(part):
    """The office draws none in charts. Some of PowerPoint's own styles have bars of only a thin line and a glow: one could hardly see them."""
    for look in part.iter('c:spPr'):
        area, glow = find(look, 'a:noFill'), find(look, 'a:effectLst', 'a:glow')
        if None not in (area, glow):
            area.tag, area[:] = 'a:solidFill', glow[:]
            yield look


def foreign_formats(part):
    """Some offices write the name of the usual one in their language. The "S" and "d" of "Standard" would become seconds and days, and the "G" of
    "G/標準" an era."""
    for numbers in part.iter('c:numFmt'):
        name = numbers.get('formatCode', '')
        if name.startswith('G/') or name.isalpha() and name.istitle() and name != 'General':
            numbers.set('formatCode', 'General')
            yield numbers


def unnamed_letters(part):
    """What somebody has written into a chart has the letters of the slide. The office would take some with serifs."""
    for text in part.iter('cdr:txBody'):
        for letters in text.iter('a:rPr') if next(text.iter('a:latin'), None) is None else ():
            letters.append(Element('a:latin', typeface='+mn-lt'))
            yield letters


def unwanted_lines(part):
    """Where somebody has moved the number of a column the office would draw a line between them. PowerPoint does so only if the deck says it."""
    for labels in part.iter('c:dLbls'):
        looks = {look.tag for look in labels.iter()}
        if 'c:manualLayout' in looks and not looks & {'c:showLeaderLines', 'c15:showLeaderLines'}:
            labels.append(Element('c:showLeaderLines', val='0'))
            yield labels


def squeezed_names(part):
    """What is written beside a pie would only have the room that this leaves, often that of a letter. Where lines are as they are the pie is smaller."""
    for pie in (pie for kind in ('c:pieChart', 'c:pie3DChart') for pie in part.iter(kind)):
        for labels in pie.iter('c:dLbls'):
            if find(labels, 'c:txPr') is None:
                labels.append(parse('<c:txPr><a:bodyPr/><a:p><a:pPr><a:defRPr/></a:pPr></a:p></c:txPr>'))
            for look in labels.iter('a:bodyPr'):
                look.set('wrap', 'none')
            yield labels
        if any(is_written.get('val') == '1' for is_written in pie.iter('c:showCatName')):
            for name in (name for names in pie.iter('c:cat') for name in names.iter('c:v')):
                name.text = fill(name.text, 20, break_long_words=False)
