"""Charts that the office would show otherwise."""

from math import isclose
from textwrap import fill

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


def thick_rings(part):
    """The hole of a ring chart would take half its width, whatever the deck says, and a number there would not fit. Rings that nobody sees widen it."""
    has_own_name = any(title.get('val') == '0' for title in part.iter('c:autoTitleDeleted'))  # That of its only ring stands above.
    if has_own_name or any(next(part.iter(name), None) is not None for name in ('c:title', 'c:legend')):
        return  # These would tell of them.
    for rings in part.iter('c:doughnutChart'):
        series, hole = [ring for ring in rings if ring.tag == 'c:ser'], find(rings, 'c:holeSize')
        if hole is None or len(series) != 1:
            continue
        numbers = find(series[0], 'c:val')
        clear = '<c:spPr><a:noFill/><a:ln><a:noFill/></a:ln></c:spPr>'
        slices = range(int(next(numbers.iter('c:ptCount')).get('val')))
        looks = ''.join(f'<c:dPt><c:idx val="{number}"/>{clear}</c:dPt>' for number in slices)
        unseen = parse(f'<c:ser>{looks}<c:dLbls><c:delete val="1"/></c:dLbls></c:ser>')
        unseen.append(numbers)
        place = list(rings).index(series[0])
        rings[place:place] = [unseen] * (round(100 / (100 - int(hole.get('val')))) - 2)
        yield rings


def foreign_formats(part):
    """Some offices write the name of the usual one in their language. The "S" and "d" of "Standard" would become seconds and days, and the "G" of
    "G/標準" an era."""
    for numbers in part.iter('c:numFmt'):
        name = numbers.get('formatCode', '')
        if name.startswith('G/') or name.isalpha() and name.istitle() and name != 'General':
            numbers.set('formatCode', 'General')
            yield numbers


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
                name.text = fill(name.text, 20)
